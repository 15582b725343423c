import { useState } from 'react'
import { IncomingMessagesSheet } from '#ui/agent/relay/incoming-messages/incoming-messages-sheet.tsx'
import { HarnessIcon } from '#ui/agent/models/harness-icon.tsx'
import { formatClock } from '#ui/base/common/times.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { DeliveryPolicy, HeldControlMessage, HeldControlMessagesPage } from '#ui/state/api/device-records.ts'
import { mergeById } from '#ui/state/api/merge-by-id.ts'
import type { DeviceRegistry, WorkspaceCache } from '#ui/state/cache/types.ts'
import { readRegistry } from './registry.ts'
import { Alert, DeviceListGroup, DeviceSwitch, Note } from './section-parts.tsx'

const unconfirmed = 'Could not confirm the change. Check the saved setting before trying again.'

export interface ControlMessagesProps {
  data: WorkspaceCache
  deviceId: string
  policy: DeliveryPolicy
}

/** Which messages reach the coding agents on a computer, and those that wait for a person. */
export function ControlMessagesSection({ data, deviceId, policy }: ControlMessagesProps) {
  const registry = data.devices()
  const { pending, error, run } = useAction()

  const restrict = (restricted: boolean) =>
    void run(async () => {
      try {
        await registry.controlDeliveryPolicy(deviceId, { restricted, version: policy.version })
      } catch {
        await readRegistry(registry).catch(() => undefined)
        throw new Error(unconfirmed)
      }
    }, unconfirmed)

  return (
    <DeviceListGroup label="Control messages">
      <DeviceSwitch
        label="Restrict incoming Control messages"
        description="Require an allowed sender or approval before messages reach Claude or Codex on this computer."
        checked={policy.restricted}
        disabled={pending}
        onChange={restrict}
      />
      {error && <Alert>{error}</Alert>}
      <HeldControlMessages deviceId={deviceId} registry={registry} threadApi={data.controlMessageThread} />
    </DeviceListGroup>
  )
}

interface HeldControlMessagesProps {
  deviceId: string
  registry: DeviceRegistry
  threadApi: WorkspaceCache['controlMessageThread']
}

function HeldControlMessages({ deviceId, registry, threadApi }: HeldControlMessagesProps) {
  const [page, setPage] = useState<HeldControlMessagesPage | null>(null)
  const { pending, error, run } = useAction()

  const load = (shown: HeldControlMessagesPage | null) =>
    run(async (signal) => {
      setPage(shown)
      const next = await registry.controlMessages(deviceId, shown?.next_cursor ?? null, signal)
      // What was decided meanwhile is gone from the list that is shown now.
      setPage((current) => ({ ...next, messages: mergeById(current?.messages ?? [], next.messages) }))
    })

  const drop = (ids: readonly string[]) =>
    setPage((current) => current && { ...current, messages: current.messages.filter(({ id }) => !ids.includes(id)) })

  const threads = Map.groupBy(page?.messages ?? [], ({ thread }) => thread.id)
  return (
    <section aria-label="Held Control messages" className="py-2.5">
      <div className="flex items-center gap-3">
        <Text as="p" weight="medium" className="flex-1">
          Held messages
        </Text>
        <Button
          variant="outline"
          size="compact-xs"
          disabled={pending}
          focusableWhenDisabled
          onClick={() => void load(null)}
        >
          {pending ? 'Loading…' : page ? 'Refresh' : 'Review messages'}
        </Button>
      </div>
      {error !== null && <Alert>Could not load held messages. Try refreshing.</Alert>}
      {page?.messages.length === 0 && !pending && (
        <Note>{page.next_cursor ? 'Continue loading to check more sessions.' : 'No messages need your approval.'}</Note>
      )}
      {[...threads].map(([id, messages]) => (
        <HeldThread key={id} messages={messages} threadApi={threadApi} onDecided={drop} />
      ))}
      {page?.next_cursor && (
        <Button
          variant="quiet"
          size="compact"
          flush="start"
          className="mt-2"
          disabled={pending}
          focusableWhenDisabled
          onClick={() => void load(page)}
        >
          Load more
        </Button>
      )}
    </section>
  )
}

interface HeldThreadProps {
  messages: readonly HeldControlMessage[]
  threadApi: WorkspaceCache['controlMessageThread']
  onDecided: (ids: readonly string[]) => void
}

function HeldThread({ messages, threadApi, onDecided }: HeldThreadProps) {
  const [first] = messages
  const [api] = useState(() => threadApi(first!))
  const { thread, agent_name: agentName } = first!
  return (
    <section aria-label={thread.title} className="mt-3 flex gap-2.5 border-t border-line-soft pt-3">
      <HarnessIcon provider={thread.provider} />
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div>
          <Text as="p" weight="medium" breakWords>
            {thread.title}
          </Text>
          <Note>{[agentName, thread.device_name].filter(Boolean).join(' · ')}</Note>
        </div>
        <ul className="flex flex-col gap-2">
          {messages.map(({ id, sender, text, expires_at: expiresAt }) => (
            <li key={id}>
              <Text as="p" weight="medium" breakWords>
                {sender ?? 'Unknown sender'}
              </Text>
              <Text as="p" lines={2} breakWords>
                {text ?? 'Read the original message in Control before approving.'}
              </Text>
              <Note>Expires {formatClock(expiresAt)}</Note>
            </li>
          ))}
        </ul>
        <div>
          <IncomingMessagesSheet
            api={api}
            provider={thread.provider}
            deviceName={thread.device_name}
            onDecided={onDecided}
          />
        </div>
      </div>
    </section>
  )
}
