import { useRecordControl } from '#ui/base/common/record-control.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { WritePermission } from '#ui/state/api/sharing-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

const loadFailure = 'Couldn’t load always allowed writes'

/** What the agent may do in apps without asking again. */
export function AlwaysAllowedWrites() {
  const { api, call } = usePanelAgent()
  const { data, loading, pending, error, control } = useRecordControl(
    (signal) => api.agents.writePermissions({ ...call, signal }),
    loadFailure,
  )
  const remove = ({ id }: WritePermission) =>
    void control.save(async (current) => {
      await api.agents.revokeWritePermission({ ...call, permissionId: id })
      return current.filter((permission) => permission.id !== id)
    }, 'Couldn’t remove this. Try again.')

  if (!data && error && !loading) {
    return (
      <Callout
        tone="danger"
        description={loadFailure}
        action={
          <Button variant="outline" size="compact" onClick={() => void control.load()}>
            Try again
          </Button>
        }
      />
    )
  }
  if (!data || data.length === 0) return null
  return (
    <SettingsSection title="Always allowed writes">
      {data.map((permission) => (
        <div key={permission.id} className="flex items-center gap-3">
          <div className="flex min-w-0 flex-1 flex-col gap-0.5">
            <span className="flex flex-wrap items-center gap-2">
              <Text mono breakWords className="text-ui-compact">
                {permission.tool}
              </Text>
              {permission.in_effect === false && (
                <Badge tone="warning" size="sm">
                  Not in effect
                </Badge>
              )}
            </span>
            <Text as="p" size="sm" tone="muted" breakWords>
              As {permission.account}. Allowed by {permission.granted_by ?? 'a former teammate'}.
            </Text>
          </div>
          <Button
            variant="ghost"
            size="compact"
            flush="end"
            disabled={pending}
            aria-label={`Remove ${permission.tool}`}
            onClick={() => remove(permission)}
          >
            Remove
          </Button>
        </div>
      ))}
      {error && <Callout tone="danger" description={error} />}
    </SettingsSection>
  )
}
