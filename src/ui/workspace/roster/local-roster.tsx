import { useEffect, useRef } from 'react'
import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { compareLocalAgents } from '#shared/local-agents/roster-order.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useShell } from '#ui/state/workspace-context.ts'
import { useLocalAgents } from '../local-agent/local-agents.ts'
import { shownLocalAgentId } from '../scope.ts'
import { leaveRow } from './leave-row.ts'
import { AgentRosterRow } from './roster-row.tsx'
import { RosterSortable } from './sortable-roster.tsx'

/** Stands for them when they could not be read, or some of them were lost. */
export function LocalRosterFailure() {
  const local = useLocalAgents()
  const text = local?.error ?? local?.notice
  if (!local || !text) return null
  return (
    <div
      data-at-rest=""
      className="mt-2 flex items-center gap-2 border-t border-rail-line/70 px-2.5 pt-2 group-data-collapsed/navigation:hidden"
    >
      <Text as="p" role="alert" size="sm" tone="muted" breakWords className="flex-1">
        {text}
      </Text>
      <Button variant="ghost" size="compact" onClick={local.error ? local.retry : local.dismissNotice}>
        {local.error ? 'Retry' : 'Dismiss'}
      </Button>
    </div>
  )
}

/** The agents of this computer that match the search, below the hosted ones. */
export function LocalRosterList({ agents }: { agents: readonly LocalAgentRecord[] }) {
  const local = useLocalAgents()
  const selectedId = useShell(shownLocalAgentId)
  const list = useRef<HTMLDivElement>(null)
  // A new one stands at the end, below many others.
  useEffect(() => {
    list.current?.querySelector('[aria-current=page]')?.scrollIntoView({ block: 'nearest' })
  }, [selectedId])
  if (!local) return null
  return (
    // The next start does not know them at first.
    <div ref={list} data-at-rest="" className="mt-2 border-t border-rail-line/70 pt-2">
      <RosterSortable
        label="Local Orlets"
        items={agents.toSorted(compareLocalAgents).map((agent) => ({ agent }))}
        isSensitive
        onMove={local.store.moveAgent}
      >
        {({ agent }, sortable) => (
          <AgentRosterRow
            {...sortable}
            agent={agent}
            title={`${agent.name} · Local`}
            aria-label={agent.name}
            selected={agent.id === selectedId}
            onClick={({ currentTarget }) => {
              local.open(agent.id)
              leaveRow(currentTarget)
            }}
          >
            Local
          </AgentRosterRow>
        )}
      </RosterSortable>
    </div>
  )
}
