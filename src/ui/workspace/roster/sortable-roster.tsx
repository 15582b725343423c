import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react'
import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import type { AvatarAgent } from '#ui/base/avatars/agent-avatar.tsx'
import { lateCode } from '#ui/base/common/late-code.ts'
import { FailureText, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { reorderRoster } from '#ui/state/cache/roster-moves.ts'
import type { MenuAgent, RosterActions } from './actions-menu.tsx'
import { dropMove } from './drop-move.ts'
import { piecesOf, rowHeight, useRowWindow } from './row-window.ts'
import { RosterSortableItem, type RowMotion, type SortableRowProps } from './sortable-item.tsx'
import { useRowActions } from './use-row-actions.tsx'

const useRowDragging = lateCode(() => import('./row-dragging.tsx'))

export interface RosterItem {
  readonly agent: AvatarAgent & { readonly name: string }
  /** What the agent's menu must know; without it no menu opens. */
  readonly menu?: MenuAgent
}

export interface RosterSortableProps<Item extends RosterItem> {
  label: string
  items: readonly Item[]
  actions?: RosterActions | undefined
  isSensitive?: boolean
  /** Saves a new place. */
  onMove: (agentId: string, move: RosterPlacement) => Promise<void>
  children: (item: Item, row: SortableRowProps) => ReactNode
}

/** A list whose rows can be dragged, and have a menu to move, rename and delete them. */
export function RosterSortable<Item extends RosterItem>({
  label,
  items,
  actions,
  isSensitive = false,
  onMove,
  children,
}: RosterSortableProps<Item>) {
  const list = useRef<HTMLUListElement>(null)
  const view = useRowWindow(list)
  const [{ status, error }, report] = useState<{ status?: string; error?: string }>({})
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [settlingId, setSettlingId] = useState<string | null>(null)
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const ids = useStableIds(items)
  const { motions, follow } = useRowMotions()
  const dragging = useRowDragging()

  async function move(agentId: string, placement: RosterPlacement, newStatus?: string) {
    setSettlingId(agentId)
    report(newStatus ? { status: newStatus } : {})
    try {
      await onMove(agentId, placement)
    } catch {
      report({ error: 'The new order could not be saved. Try again.' })
    }
  }

  const itemOf = (id: string) => items.find(({ agent }) => agent.id === id)

  const elementOf = useCallback(
    (id: string) => list.current?.querySelector<HTMLElement>(`[data-agent="${CSS.escape(id)}"]`) ?? null,
    [],
  )

  const rowActions = useRowActions({
    ids,
    actions,
    report,
    rowOf: (id) => elementOf(id)?.querySelector<HTMLElement>('button') ?? null,
    versionOf: (id) => itemOf(id)?.menu?.sharing_version,
    onMove({ id, name }, placement) {
      const position = reorderRoster(ids, id, placement).indexOf(id) + 1
      void move(id, placement, `${name} moved to position ${position} of ${ids.length}.`)
    },
  })

  const isKept = (index: number) => {
    const id = ids[index]!
    return id === focusedId || id === draggedId || id === settlingId || rowActions.isBusy(id)
  }
  const pieces = piecesOf(items.length, view, isKept)

  return (
    <>
      <FailureText className="px-2.5 py-1.5 text-pretty">{error}</FailureText>
      <ul
        ref={list}
        aria-label={label}
        onFocus={({ target }) => setFocusedId(target.closest<HTMLElement>('[data-agent]')?.dataset.agent ?? null)}
        onBlur={() => setFocusedId(null)}
        onClick={() => error && report({})}
      >
        {pieces.map((piece) => {
          if (!('index' in piece)) {
            return <li key={`gap ${piece.gapBefore}`} role="none" style={{ height: piece.rows * rowHeight }} />
          }
          const item = items[piece.index]!
          const { agent, menu } = item
          return (
            <RosterSortableItem
              key={agent.id}
              id={agent.id}
              position={piece.index + 1}
              count={items.length}
              isSensitive={isSensitive}
              motion={motions.get(agent.id)}
              onSettled={() => setSettlingId((id) => (id === agent.id ? null : id))}
              onOpenMenu={
                actions && menu && !draggedId && !rowActions.isRenaming(agent.id)
                  ? (anchor) => rowActions.openMenu(menu, anchor)
                  : undefined
              }
            >
              {(row) => rowActions.rowOrField(agent, () => children(item, row))}
            </RosterSortableItem>
          )
        })}
      </ul>
      {dragging && (
        <dragging.RowDragging
          ids={ids}
          drawnIds={pieces.flatMap((piece) => ('index' in piece ? ids[piece.index]! : []))}
          settlingId={settlingId}
          elementOf={elementOf}
          onMotion={follow}
          nameOf={(id) => itemOf(id)?.agent.name ?? ''}
          onStart={(id) => {
            setDraggedId(id)
            setSettlingId(null)
            report({})
          }}
          onDrop={(id, targetId) => {
            setDraggedId(null)
            const placement = targetId === null ? null : dropMove(ids, id, targetId)
            if (placement) void move(id, placement)
            else setSettlingId(id)
          }}
          onCancel={() => setDraggedId(null)}
        />
      )}
      {actions && <VisuallyHidden role="status">{status}</VisuallyHidden>}
      {rowActions.popups}
    </>
  )
}

/** The same list until an agent comes, goes or moves: the drag starts anew with every other one. */
function useStableIds(items: readonly RosterItem[]): readonly string[] {
  const key = JSON.stringify(items.map(({ agent }) => agent.id))
  return useMemo(() => JSON.parse(key) as string[], [key])
}

/** Where the drag wants each row to stand. */
function useRowMotions() {
  const [motions, setMotions] = useState<ReadonlyMap<string, RowMotion>>(new Map())
  const follow = useCallback((id: string, motion: RowMotion | null) => {
    setMotions((last) => {
      const next = new Map(last)
      if (motion) next.set(id, motion)
      else next.delete(id)
      return next
    })
  }, [])
  return { motions, follow }
}
