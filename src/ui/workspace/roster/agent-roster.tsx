import { useMemo } from 'react'
import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { RosterRow } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRoster } from '#ui/state/cache/use-collection.ts'
import type { RosterActions } from './actions-menu.tsx'
import { RosterRowWithDraft } from './row-with-draft.tsx'
import { useAgentsControllingComputer } from './live-marks.ts'
import { compareLocalAgents, type LocalAgent } from './local-agents.ts'
import { nameMatcher } from './matching.ts'
import { AgentRosterRow } from './roster-row.tsx'
import { RosterSortable } from './sortable-roster.tsx'

export interface AgentRosterProps {
  /** Null before the workspace is there; then no agents of the organization are listed. */
  data: WorkspaceCache | null
  selectedId?: string | null | undefined
  selectedLocalId?: string | null | undefined
  onSelect: (agentId: string, row: HTMLElement) => void
  onSelectLocal?: (agentId: string, row: HTMLElement) => void
  /** What runs for each agent, by its id. */
  subagents: Readonly<Record<string, { readonly running: number }>>
  search: string
  /** The conversation whose stream is open, by its `conversationKey`. */
  followedConversation?: string | null
  /** Without them, the agents have no menu. */
  actions?: RosterActions
  localAgents?: readonly LocalAgent[]
  onMoveLocal?: (agentId: string, move: RosterPlacement) => Promise<void>
}

const noLocalAgents: readonly LocalAgent[] = []

export function AgentRoster({
  data,
  selectedId,
  selectedLocalId,
  onSelect,
  onSelectLocal,
  subagents,
  search,
  followedConversation = null,
  actions,
  localAgents = noLocalAgents,
  onMoveLocal,
}: AgentRosterProps) {
  const roster = useRoster(data)
  const controlling = useAgentsControllingComputer(data, followedConversation)
  const { matches, isSearching } = useMemo(() => nameMatcher(search), [search])
  const cloudItems = useMemo(() => roster.filter(({ agent }) => matches(agent.name)).map(itemOf), [roster, matches])
  const localItems = useMemo(
    () =>
      localAgents
        .filter(({ name }) => matches(name))
        .toSorted(compareLocalAgents)
        .map((agent) => ({ agent })),
    [localAgents, matches],
  )

  return (
    <>
      {data && cloudItems.length > 0 && (
        <RosterSortable label="Agents" items={cloudItems} actions={actions} onMove={data.moveAgent}>
          {({ agent, row }, sortable) => (
            <RosterRowWithDraft
              data={data}
              row={row}
              selected={agent.id === selectedId}
              isControllingComputer={controlling.has(agent.id)}
              runningThreads={subagents[agent.id]?.running ?? 0}
              sortable={sortable}
              onSelect={onSelect}
            />
          )}
        </RosterSortable>
      )}
      {onSelectLocal && onMoveLocal && localItems.length > 0 && (
        <div className="mt-2 border-t border-rail-line/70 pt-2">
          <RosterSortable label="Local Orlets" items={localItems} isSensitive onMove={onMoveLocal}>
            {({ agent }, sortable) => (
              <AgentRosterRow
                {...sortable}
                agent={agent}
                title={`${agent.name} · Local`}
                aria-label={agent.name}
                selected={agent.id === selectedLocalId}
                onClick={(event) => onSelectLocal(agent.id, event.currentTarget)}
              >
                Local
              </AgentRosterRow>
            )}
          </RosterSortable>
        </div>
      )}
      {isSearching && cloudItems.length + localItems.length === 0 && (
        <Text as="p" role="status" size="sm" tone="muted" className="px-2.5 py-2">
          No agents found.
        </Text>
      )}
    </>
  )
}

/** Without the version, a change could not say what it is based on. */
function itemOf(row: RosterRow) {
  const { id, name, sharing_version, can_manage, can_delete } = row.agent
  const isVersioned = sharing_version !== undefined
  const menu = {
    id,
    name,
    sharing_version,
    can_manage: isVersioned && can_manage === true,
    can_delete: isVersioned && can_delete === true,
  }
  return { agent: row.agent, row, menu }
}
