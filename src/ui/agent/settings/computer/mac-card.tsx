import { type FormEvent, useState } from 'react'
import { errorText, isApiStatus } from '#shared/api-error.ts'
import { buildSettings } from '#shared/build-settings.ts'
import { isBlank } from '#shared/checks.ts'
import { ComputerProfileMark } from '#ui/base/kit/icons/platform-mark.tsx'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { MachineIntegration, MachineProfile } from '#ui/state/api/computer-records.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { newMacName } from './runtime-choices.ts'

export interface MacCardProps {
  machine: MachineProfile
  onConnected: (machine: MachineProfile) => void
  /** Somebody else may have been faster, or the answer was lost: only the saved settings tell. */
  onFailed: () => void
}

/** Moves the agent to a Mac, which the organization rents on an account of its own. */
export function MacCard({ machine, onConnected, onFailed }: MacCardProps) {
  const { openOutside } = usePanelHost()
  const { api, call } = usePanelAgent()
  const { pending, error, run } = useAction()
  const [isOpen, setIsOpen] = useState(false)
  const [apiKey, setApiKey] = useState('')
  /** Made here, but not selected yet: another try must not make a second one. */
  const [made, setMade] = useState<MachineIntegration | null>(null)
  const existing = machine.integrations.find(({ provider, enabled }) => provider === 'namespace' && enabled !== false)

  async function connect() {
    const integration = existing ?? made ?? (await create())
    setMade(integration)
    const body = { integration_id: integration.id, expected_generation: machine.selection?.generation ?? 0 }
    let next: MachineProfile
    try {
      next = await api.sandboxes.select({ ...call, body })
    } catch (thrown) {
      onFailed()
      throw new Error('The Mac could not be selected for this agent.', { cause: thrown })
    }
    setApiKey('')
    setIsOpen(false)
    onConnected(next)
  }

  async function create() {
    const body = {
      name: newMacName(machine.integrations),
      provider: 'namespace',
      credentials: { api_key: apiKey.trim() },
      configuration: {},
    }
    try {
      return await api.sandboxes.create({ organizationId: call.organizationId, body })
    } catch (thrown) {
      if (isApiStatus(thrown, 403)) throw new Error('Only an organization admin can connect a Mac.', { cause: thrown })
      throw new Error(errorText(thrown, 'The Mac could not be connected.'), { cause: thrown })
    }
  }

  if (!isOpen) {
    return (
      <div className="flex items-center gap-3">
        <ComputerProfileMark mac />
        <Text weight="medium" className="flex-1">
          Mac
        </Text>
        <Button variant="outline" size="compact" onClick={() => setIsOpen(true)}>
          {existing ? `Use ${existing.name}` : 'Connect a Namespace account'}
        </Button>
      </div>
    )
  }
  const needsKey = !existing && !made
  return (
    <form
      autoComplete="off"
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        void run(connect, 'The Mac could not be connected.')
      }}
      className="flex flex-col gap-3"
    >
      {needsKey && (
        <Field
          label="Namespace API key"
          description={
            <>
              <Button variant="link" size="xs" onClick={() => openOutside(buildSettings.macKeyPage)}>
                Create a key
              </Button>{' '}
              with Devbox access in Namespace.
            </>
          }
        >
          <Input
            autoFocus
            type="password"
            autoComplete="new-password"
            value={apiKey}
            readOnly={pending}
            onValueChange={setApiKey}
          />
        </Field>
      )}
      <Text as="p" size="sm" tone="muted">
        A 6-core, 14 GB Apple Silicon Mac, billed to your Namespace account. It is a separate machine; files here are
        not copied.
      </Text>
      {error && <Callout tone="danger" description={error} />}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={pending} onClick={() => setIsOpen(false)}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={needsKey && isBlank(apiKey)}>
          {pending ? 'Connecting…' : needsKey ? 'Connect Mac' : 'Switch to Mac'}
        </Button>
      </div>
    </form>
  )
}
