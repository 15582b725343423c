import { Icon } from '#ui/base/kit/icon.tsx'
import { Container, Laptop } from '#ui/base/kit/icons/registry.ts'
import type { ThreadExecution } from '#ui/state/conversation/types.ts'
import { executionMark } from '../places/execution-words.ts'

/** Says in the composer where the thread runs. */
export function ExecutionChip({ execution }: { execution: ThreadExecution | null | undefined }) {
  const mark = executionMark(execution)
  if (!mark) return null
  return (
    <span title={mark.title} className="ms-1 flex min-w-0 items-center gap-1.5 text-ui-sm text-fg-muted">
      <Icon icon={mark.isSandbox ? Container : Laptop} size="sm" />
      <span className="truncate">{mark.label}</span>
    </span>
  )
}
