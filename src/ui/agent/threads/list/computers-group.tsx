import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Laptop } from '#ui/base/kit/icons/registry.ts'
import type { LocalThread } from '#ui/state/api/clients/threads.ts'
import { LocalRow, type LocalRowProps } from './local-row.tsx'
import { Fold, GroupHead } from './section-head.tsx'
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
  hasMore: boolean
  isLoadingMore: boolean
  onLoadMore: () => void
}

/** What coding agents do on the person's own computers. */
export function ComputersGroup({ threads, hasMore, isLoadingMore, onLoadMore, ...rows }: ComputersGroupProps) {
  const [isDoneOpen, setIsDoneOpen] = useState(false)
  const [isOfflineOpen, setIsOfflineOpen] = useState(false)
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
        <Fold id={localFoldIds.done} title="Done" count={done.length} isOpen={isDoneOpen} onOpenChange={setIsDoneOpen}>
          <ul aria-label="Finished on computers">
            <LocalRows threads={done} {...rows} />
          </ul>
        </Fold>
      )}
      {offline.length > 0 && (
        <Fold
          id={localFoldIds.offline}
          title="Offline"
          count={offline.length}
          isOpen={isOfflineOpen}
          onOpenChange={setIsOfflineOpen}
        >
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
