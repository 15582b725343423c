import { memo, type MouseEvent } from 'react'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import type { RosterRow } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useUnsentWords } from './live-marks.ts'
import { AgentRosterRow } from './roster-row.tsx'
import { agentStatusWord, isUnread, runningThreadsText } from './row-wording.ts'
import type { SortableRowProps } from './sortable-item.tsx'

export interface RosterRowWithDraftProps {
  data: WorkspaceCache
  row: RosterRow
  selected: boolean
  isControllingComputer: boolean
  runningThreads: number
  sortable: SortableRowProps
  onSelect: (agentId: string, click: MouseEvent<HTMLElement>) => void
}

/** An agent of the organization. Drawn again only when something about this agent changes. */
export const RosterRowWithDraft = memo(function RosterRowWithDraft({
  data,
  row,
  selected,
  isControllingComputer,
  runningThreads,
  sortable,
  onSelect,
}: RosterRowWithDraftProps) {
  const { agent } = row
  const unread = isUnread(row)
  const unsent = useUnsentWords(data, agent.id)
  const label = [agent.name, isControllingComputer && ', controlling computer', unread && ', unread updates'].filter(
    Boolean,
  )
  return (
    <AgentRosterRow
      {...sortable}
      agent={agent}
      title={agent.name}
      aria-label={label.join('')}
      selected={selected}
      visibility={agent.visibility}
      unread={unread}
      // The open conversation itself shows what is on its way.
      unsent={selected && unsent === 'message' ? null : unsent}
      isControllingComputer={isControllingComputer}
      restText={agent.preview?.text ?? ''}
      onClick={(event) => onSelect(agent.id, event)}
    >
      <SecondLine status={agentStatusWord(agent)} runningThreads={runningThreads} preview={agent.preview?.text ?? ''} />
    </AgentRosterRow>
  )
})

function SecondLine({
  status,
  runningThreads,
  preview,
}: {
  status: string | null
  runningThreads: number
  preview: string
}) {
  const activity = runningThreads > 0 ? runningThreadsText(runningThreads) : preview
  const repeatsStatus = activity === status
  const isRunning = runningThreads > 0 && !status
  return (
    <>
      {isRunning && (
        <span data-at-rest="" className="contents">
          <DotGridSpinner />
        </span>
      )}
      <WrittenText data-at-rest={isRunning ? preview : undefined}>
        {status && <span className={mergeClassNames(status === 'Setup failed' && 'text-tone-danger')}>{status}</span>}
        {status && activity && !repeatsStatus && ' · '}
        {!repeatsStatus && activity}
      </WrittenText>
    </>
  )
}
