import type { ReactNode } from 'react'
import type { Reader } from '#shared/readers.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { LoadFailure } from '../panel/load-failure.tsx'

export interface ChannelFrameProps<T> {
  title: string
  failure: string
  /** The member of the agent's apps that holds the channel. */
  member: 'slack' | 'email'
  read: Reader<T>
  children: (channel: T) => ReactNode
}

/** One way to reach the agent, once it is known. */
export function ChannelFrame<T>({ title, failure, member, read, children }: ChannelFrameProps<T>) {
  const { data, agent } = usePanelHost()
  const { integrations } = data.inspector(agent.id)
  const page = useRow(integrations, agent.id)?.value
  const state = useLoadState(integrations)
  const channel = read(page?.[member])
  return (
    <section aria-label={title} className="flex flex-col gap-3">
      {state === 'failed' && <LoadFailure error={failure} onRetry={() => void integrations.utils.refetch()} />}
      {state === 'loading' && (
        <Text as="p" role="status" tone="muted">
          Loading…
        </Text>
      )}
      {channel !== undefined && children(channel)}
      {state === 'ready' && channel === undefined && (
        <Text as="p" tone="muted">
          {title} is not available for this agent.
        </Text>
      )}
    </section>
  )
}
