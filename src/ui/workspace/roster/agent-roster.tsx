import { type MouseEvent, useMemo } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { RosterRow } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRoster } from '#ui/state/cache/use-collection.ts'
import { useLocalAgents } from '../local-agent/local-agents.ts'
import type { RosterActions } from './actions-menu.tsx'
import { RosterRowWithDraft } from './row-with-draft.tsx'
import { useAgentsControllingComputer } from './live-marks.ts'
import { nameMatcher } from './matching.ts'
import { RosterSortable } from './sortable-roster.tsx'

const useLocalList = lateCode(() => import('./local-roster.tsx'))

export interface AgentRosterProps {
  /** Null before the workspace is there; then no agents of the organization are listed. */
  data: WorkspaceCache | null
  selectedId?: string | null | undefined
  onSelect: (agentId: string, click: MouseEvent<HTMLElement>) => void
  /** What runs for each agent, by its id. */
  subagents: Readonly<Record<string, { readonly running: number }>>
  search: string
  /** The conversation whose stream is open, by its `conversationKey`. */
  followedConversation?: string | null
  /** Without them, the agents have no menu. */
  actions?: RosterActions
}

export function AgentRoster({
  data,
  selectedId,
  onSelect,
  subagents,
  search,
  followedConversation = null,
  actions,
}: AgentRosterProps) {
  const roster = useRoster(data)
  const controlling = useAgentsControllingComputer(data, followedConversation)
  const { matches, isSearching } = useMemo(() => nameMatcher(search), [search])
  const cloudItems = useMemo(() => roster.filter(({ agent }) => matches(agent.name)).map(itemOf), [roster, matches])
  const localList = useLocalList()
  const local = useLocalAgents()
  const localMatches = local?.agents.filter(({ name }) => matches(name)) ?? []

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
      {localList && localMatches.length > 0 && <localList.LocalRosterList agents={localMatches} />}
      {localList && (local?.error ?? local?.notice) && <localList.LocalRosterFailure />}
      {isSearching && cloudItems.length + localMatches.length === 0 && (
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
