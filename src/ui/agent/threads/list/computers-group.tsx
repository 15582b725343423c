import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Laptop } from '#ui/base/kit/icons/registry.ts'
import type { LocalThread } from '#ui/state/api/clients/threads.ts'
import { LocalRow, type LocalRowProps } from './local-row.tsx'
import { Fold, type FoldProps, GroupHead } from './section-head.tsx'
import type { MoveFailure } from './threads-store.ts'

export interface LocalRowsProps extends Pick<LocalRowProps, 'disabled' | 'onOpen' | 'onMove'> {
  threads: readonly LocalThread[]
  failures: ReadonlyMap<string, MoveFailure>
}

export const LocalRows = ({ threads, failures, ...row }: LocalRowsProps) =>
  threads.map((thread) => {
    const failure = failures.get(thread.id)
    const isOver = failure?.wasArchived !== thread.archived
    return <LocalRow key={thread.id} thread={thread} failure={isOver ? undefined : failure.text} {...row} />
  })

export const localFoldIds = { done: 'local-threads-done', offline: 'local-threads-offline' }

interface ComputersGroupProps extends LocalRowsProps {
  /** Which folds are open outlives the group: its only thread may be away for a moment. */
  foldOf: (id: string) => Pick<FoldProps, 'id' | 'isOpen' | 'onOpenChange'>
  hasMore: boolean
  isLoadingMore: boolean
  onLoadMore: () => void
}

/** What coding agents do on the person's own computers. */
export function ComputersGroup({ threads, foldOf, hasMore, isLoadingMore, onLoadMore, ...rows }: ComputersGroupProps) {
  const done = threads.filter(({ section }) => section === 'done')
  const offline = threads.filter(({ section }) => section === 'offline')
  const current = threads.filter((thread) => !done.includes(thread) && !offline.includes(thread))
  return (
    <>
      <GroupHead
        label="On computers"
        icon={<Icon icon={Laptop} size="sm" />}
        tone="muted"
        count={`${threads.length}${hasMore ? '+' : ''}`}
      />
      <ul aria-label="On computers">
        <LocalRows threads={current} {...rows} />
      </ul>
      {done.length > 0 && (
        <Fold {...foldOf(localFoldIds.done)} title="Done" count={done.length}>
          <ul aria-label="Finished on computers">
            <LocalRows threads={done} {...rows} />
          </ul>
        </Fold>
      )}
      {offline.length > 0 && (
        <Fold {...foldOf(localFoldIds.offline)} title="Offline" count={offline.length}>
          <ul aria-label="Offline on computers">
            <LocalRows threads={offline} {...rows} />
          </ul>
        </Fold>
      )}
      {hasMore && (
        <Button variant="quiet" size="compact" disabled={isLoadingMore} focusableWhenDisabled onClick={onLoadMore}>
          {isLoadingMore ? 'Loading…' : 'More local threads'}
        </Button>
      )}
    </>
  )
}
