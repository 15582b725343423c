import type { ReactNode } from 'react'
import { formatTimeFromNow } from '#ui/base/common/times.ts'
import { codingToolName } from '#ui/base/common/coding-tools.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'
import { computerName } from '../places/execution-words.ts'
import { parentTitleOf, wakeTime } from './row-words.ts'
import { groupStatus, snoozedStatus } from './status.tsx'

type Cell = readonly [label: string, value: ReactNode]

const isCell = (cell: readonly [string, ReactNode]): cell is Cell => Boolean(cell[1])

function cellsOf(thread: AgentThread) {
  const { execution, snoozed_until: until, updated_at: updatedAt, kind } = thread
  const { label, icon, tone } = until ? snoozedStatus : groupStatus(thread.group)
  const isComputer = execution?.kind === 'device_folder' || Boolean(execution?.path)
  const parent = parentTitleOf(thread)
  const isSubagent = kind === 'subagent'
  const status = (
    <Text tone={tone} size="md" className="flex items-center gap-1.5 text-ui-compact">
      {icon}
      {label}
    </Text>
  )
  const narrow: Cell[] = [
    ['Status', status],
    ['Wakes', wakeTime(until)],
    ['Updated', formatTimeFromNow(updatedAt)],
    execution?.repository_name
      ? ['Repository', execution.repository_name]
      : ['Runs in', execution?.kind === 'sandbox' && 'Sandbox'],
    ['Coding agent', codingToolName(execution?.harness)],
    ['Model', execution?.model_label || execution?.model],
    ['Computer', isComputer && computerName(execution?.device_name)],
    ['Type', isSubagent && !parent && 'Subagent'],
  ]
  const wide: Cell[] = [
    ['Branch', execution?.branch && <span className="font-mono text-ui-sm">{execution.branch}</span>],
    ['Folder', execution?.path && <span className="font-mono text-ui-sm">{execution.path}</span>],
    [isSubagent ? 'Subagent of' : 'Started from', parent],
  ]
  return { narrow: narrow.filter(isCell), wide: wide.filter(isCell) }
}

/** What is known about a thread without opening it. */
export function ThreadPreview({ thread }: { thread: AgentThread }) {
  const { narrow, wide } = cellsOf(thread)
  return (
    <>
      <b dir="auto" className="line-clamp-3 font-semibold wrap-anywhere">
        {thread.title || 'New thread'}
      </b>
      {thread.attention && <p className="line-clamp-4 text-fg-muted">{thread.attention.text}</p>}
      <dl className="mt-2 grid grid-cols-2 gap-x-4 gap-y-2">
        {[...narrow, ...wide].map(([label, value], index) => {
          const isWide = index >= narrow.length || (index === narrow.length - 1 && narrow.length % 2 === 1)
          return (
            <div key={label} className={mergeClassNames('min-w-0', isWide && 'col-span-2')}>
              <dt className="text-ui-sm text-fg-subtle">{label}</dt>
              <dd className="line-clamp-2 wrap-anywhere">{value}</dd>
            </div>
          )
        })}
      </dl>
    </>
  )
}
