import type { DeviceControlState } from '#shared/device-status.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { Device } from '#ui/state/api/device-records.ts'
import { Alert } from './section-parts.tsx'

const line = 'flex items-center gap-3 py-2 text-ui-compact text-fg-muted'

export interface CodingConnectionStatusProps {
  control: DeviceControlState
  pending: boolean
  reconnect: () => void
}

/** How this computer's own line to the organization stands, when there is something to say. */
export const CodingConnectionStatus = ({ control, pending, reconnect }: CodingConnectionStatusProps) => (
  <>
    {control.state !== 'claiming' && (
      <div className={line}>
        <p
          role="status"
          className={mergeClassNames('min-w-0 flex-1', control.state === 'stopped' && 'text-tone-danger')}
        >
          {control.message}
        </p>
        {control.retryable && (
          <Button variant="outline" size="compact" disabled={pending} focusableWhenDisabled onClick={reconnect}>
            {pending ? 'Reconnecting…' : 'Reconnect'}
          </Button>
        )}
      </div>
    )}
    {control.codex_blocked && (
      <p role="status" className={line}>
        Codex requests are paused on this computer: an earlier Codex turn was never confirmed finished. Claude requests
        still work.
      </p>
    )}
  </>
)

export interface OrganizationConnectionProps {
  connection: NonNullable<Device['coding_connection']>
  pending: boolean
  error: string | null
  retry: () => void
}

/** The organization has one coding connection for all its computers. */
export const OrganizationConnection = ({ connection, pending, error, retry }: OrganizationConnectionProps) => (
  <>
    {(connection.can_retry || connection.status === 'provisioning') && (
      <div className={line}>
        <p role="status" className="min-w-0 flex-1">
          {connection.can_retry
            ? 'Your organization’s coding connection needs attention.'
            : 'Starting your organization’s coding connection…'}
        </p>
        {connection.can_retry && (
          <Button variant="outline" size="compact" disabled={pending} focusableWhenDisabled onClick={retry}>
            {pending ? 'Retrying…' : 'Retry connection'}
          </Button>
        )}
      </div>
    )}
    {error && <Alert>{error}</Alert>}
  </>
)
