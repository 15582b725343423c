import type { ReactNode } from 'react'
import { Text } from '#ui/base/kit/text.tsx'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { LoadFailure } from '../../panel/load-failure.tsx'

/** Lets only the agent's managers through. */
export function PermissionGate({ what, children }: { what: 'secrets' | 'computer'; children: ReactNode }) {
  const { data, agent } = usePanelHost()
  const settings = data.settings(agent.id)
  const value = useRow(settings, agent.id)?.value
  const hasFailed = useLoadState(settings) === 'failed'
  if (value?.can_manage) return children
  if (hasFailed) {
    return (
      <LoadFailure
        error="Could not load agent permissions. Reopen the workspace to retry."
        onRetry={() => void settings.utils.refetch()}
      />
    )
  }
  return (
    <Text as="p" role={value ? undefined : 'status'} tone="muted">
      {value ? `Only this agent’s manager can change its ${what}.` : 'Loading agent permissions…'}
    </Text>
  )
}
