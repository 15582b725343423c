import type { HTMLAttributes, KeyboardEvent, MouseEvent, ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'

/** What makes the element of a row the one that is picked up. The same object until the drag changes it. */
export type SortableRowProps = HTMLAttributes<HTMLButtonElement>

/** How a row stands in the list while rows move. */
export interface RowMotion {
  readonly handle: SortableRowProps
  readonly isDragging: boolean
  readonly transform: string | undefined
  readonly transition: string | undefined
}

/** A row in its place, before any can be dragged. */
const atRest: RowMotion = { handle: {}, isDragging: false, transform: undefined, transition: undefined }

export interface RosterSortableItemProps {
  id: string
  position: number
  count: number
  motion: RowMotion | undefined
  onSettled: () => void
  /** Without it, the system's own menu would open. */
  onOpenMenu: ((anchor: { getBoundingClientRect(): DOMRect }) => void) | undefined
  isSensitive?: boolean
  children: (row: SortableRowProps) => ReactNode
}

export function RosterSortableItem({
  id,
  position,
  count,
  motion: { handle, isDragging, transform, transition } = atRest,
  onSettled,
  onOpenMenu,
  isSensitive,
  children,
}: RosterSortableItemProps) {
  const openAtRow = (event: KeyboardEvent | MouseEvent) => {
    event.preventDefault()
    onOpenMenu?.(event.currentTarget)
  }

  return (
    <li
      data-agent={id}
      aria-posinset={position}
      aria-setsize={count}
      data-sensitive={isSensitive || undefined}
      style={{ transform, transition }}
      className={mergeClassNames('relative rounded-lg', isDragging && 'z-10 scale-102 bg-rail shadow-menu')}
      onTransitionEnd={({ target, currentTarget, propertyName }) => {
        if (target === currentTarget && propertyName === 'transform') onSettled()
      }}
      onKeyDownCapture={(event) => {
        if (!onOpenMenu || !(event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))) return
        event.stopPropagation()
        openAtRow(event)
      }}
      onContextMenu={(event) => {
        if (!onOpenMenu) return
        const { clientX, clientY } = event
        // A key that asks for a menu reports no place.
        if (clientX === 0 && clientY === 0) return openAtRow(event)
        event.preventDefault()
        onOpenMenu({ getBoundingClientRect: () => new DOMRect(clientX, clientY, 0, 0) })
      }}
    >
      {children(handle)}
    </li>
  )
}
