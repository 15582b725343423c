import { type ReactNode, useMemo, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { CircleAlert } from '#ui/base/kit/icons/registry.ts'
import { Separator } from '#ui/base/kit/separator.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import type { AgentThread, LocalThread } from '#ui/state/api/clients/threads.ts'
import { groupThreads, type ThreadGroup } from './cloud-groups.ts'
import { CloudRows, ThreadPreviews } from './cloud-rows.tsx'
import { ComputersGroup, LocalRows } from './computers-group.tsx'
import { Fold, GroupHead } from './section-head.tsx'
import { groupStatus, snoozedStatus } from './status.tsx'
import type { ThreadsState, ThreadsStore } from './threads-store.ts'

export interface ThreadsListProps {
  store: ThreadsStore
  state: ThreadsState
  /** Who the local threads are opened for; null while that is not known. */
  viewerId: string | null
  header: ReactNode
  onOpen: (thread: AgentThread) => void
  onOpenLocal: (thread: LocalThread) => void
}

const none: readonly never[] = []

/** All threads of an agent, by where they stand. */
export function ThreadsList({ store, state, viewerId, header, onOpen, onOpenLocal }: ThreadsListProps) {
  const { page, archived, moving, failures, error } = state
  const [openFolds, setOpenFolds] = useState<Readonly<Record<string, boolean>>>({})
  const foldOf = (id: string) => ({
    id,
    isOpen: openFolds[id] ?? false,
    onOpenChange: (isOpen: boolean) => setOpenFolds((folds) => ({ ...folds, [id]: isOpen })),
  })
  const cloud = useMemo(() => page && groupThreads(page), [page])
  const staying = (threads: readonly LocalThread[]) => threads.filter(({ id }) => !moving.has(id))
  const local = staying(page?.local_threads ?? none)
  const archivedRows = staying(archived?.local_threads ?? none)
  const archivedCount = page?.local_archived_count ?? 0
  const hasMoreLocal = Boolean(page?.local_next_cursor)
  const rows = { failures, disabled: viewerId === null, onOpen: onOpenLocal, onMove: store.move }
  const isEmpty =
    cloud &&
    moving.size === 0 &&
    cloud.groups.length + cloud.older.length + cloud.snoozed.length + local.length + archivedCount === 0 &&
    !hasMoreLocal
  return (
    <ThreadPreviews>
      {header}
      {error !== null && (
        <Callout
          tone="danger"
          fill="bare"
          icon={CircleAlert}
          title={<span className="font-normal">{error}</span>}
          className="px-2"
          action={
            !page && (
              <Button variant="outline" size="compact" onClick={() => void store.reload()}>
                Retry
              </Button>
            )
          }
        />
      )}
      {!cloud && error === null && <LoadingThreads />}
      {isEmpty && <p className="px-2 py-3 text-ui-compact text-fg-muted">No threads yet.</p>}
      {cloud && !isEmpty && (
        <ul aria-label="Threads">
          <CloudGroups groups={cloud.groups} olderCount={cloud.older.length} onOpen={onOpen} />
          {(local.length > 0 || hasMoreLocal) && (
            <li>
              <ComputersGroup
                threads={local}
                foldOf={foldOf}
                hasMore={hasMoreLocal}
                isLoadingMore={state.isLoadingMore}
                onLoadMore={store.loadMore}
                {...rows}
              />
            </li>
          )}
          {cloud.older.length > 0 && !cloud.groups.some(({ group }) => group === 'done') && (
            <li>
              <GroupHead {...groupStatus('done')} count={cloud.older.length} />
            </li>
          )}
        </ul>
      )}
      {cloud && (cloud.older.length > 0 || archivedCount > 0 || archivedRows.length > 0) && (
        <Separator className="mx-2 my-1 w-auto" />
      )}
      {cloud && cloud.older.length > 0 && (
        <Fold {...foldOf('threads-older')} title="Older" count={cloud.older.length}>
          <ul aria-label="Older conversations">
            <CloudRows threads={cloud.older} onOpen={onOpen} />
          </ul>
        </Fold>
      )}
      {(archivedCount > 0 || archivedRows.length > 0) && (
        <Fold
          id="threads-archived"
          title="Archived on computers"
          count={archivedCount}
          isOpen={state.isArchivedOpen}
          onOpenChange={store.setArchivedOpen}
        >
          {!archived && state.isLoadingArchived && <LoadingThreads rows={1} />}
          <ul aria-label="Archived on computers">
            <LocalRows threads={archivedRows} {...rows} />
          </ul>
          {archived?.local_next_cursor && (
            <Button
              variant="quiet"
              size="compact"
              disabled={state.isLoadingArchived}
              focusableWhenDisabled
              onClick={store.loadMoreArchived}
            >
              {state.isLoadingArchived ? 'Loading…' : 'More archived'}
            </Button>
          )}
        </Fold>
      )}
      {cloud && cloud.snoozed.length > 0 && (
        <>
          <GroupHead {...snoozedStatus} count={cloud.snoozed.length} />
          <ul aria-label="Snoozed threads">
            <CloudRows threads={cloud.snoozed} onOpen={onOpen} />
          </ul>
        </>
      )}
    </ThreadPreviews>
  )
}

interface CloudGroupsProps {
  groups: readonly ThreadGroup[]
  olderCount: number
  onOpen: (thread: AgentThread) => void
}

function CloudGroups({ groups, olderCount, onOpen }: CloudGroupsProps) {
  const lastDone = groups.findLastIndex(({ group }) => group === 'done')
  let offset = 0
  return groups.map(({ group, threads }, index) => {
    const above = offset
    offset += threads.length
    const status = groupStatus(group)
    return (
      <li key={`${group}-${groups.slice(0, index).filter((one) => one.group === group).length}`}>
        <GroupHead {...status} count={threads.length + (index === lastDone ? olderCount : 0)} />
        <ul aria-label={status.label}>
          <CloudRows threads={threads} offset={above} onOpen={onOpen} />
        </ul>
      </li>
    )
  })
}

const LoadingThreads = ({ rows = 3 }: { rows?: number }) => (
  <div role="status" aria-label="Loading threads" className="px-2 py-1">
    {[72, 56, 64].slice(0, rows).map((width) => (
      <div key={width} className="flex h-8 items-center gap-2">
        <Skeleton shape="block" width={14} height={14} />
        <Skeleton shape="block" width={`${width}%`} height={10} />
      </div>
    ))}
  </div>
)
