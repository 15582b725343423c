import { useSortable, defaultAnimateLayoutChanges, type AnimateLayoutChanges } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { type HTMLAttributes, type KeyboardEvent, type MouseEvent, type ReactNode, type Ref, useMemo } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'

/** What makes the element of a row the one that is picked up. The same object until the drag changes it. */
export type SortableRowProps = HTMLAttributes<HTMLButtonElement> & { readonly ref: Ref<HTMLButtonElement> }

const property = 'transform'
const reflow = { duration: 200, easing: 'cubic-bezier(0.25, 1, 0.5, 1)' }
const settling = `${property} 320ms cubic-bezier(0.34, 1.56, 0.64, 1)`
/** How the toolkit asks for a jump, from which the row then moves. */
const jump = CSS.Transition.toString({ property, duration: 0, easing: 'linear' })

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

/** Rows also move to their places after a move from the menu, or by somebody else. */
const alwaysAnimate: AnimateLayoutChanges = (change) => defaultAnimateLayoutChanges({ ...change, wasDragging: true })

export interface RosterSortableItemProps {
  id: string
  position: number
  count: number
  isSettling: boolean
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
  isSettling,
  onSettled,
  onOpenMenu,
  isSensitive,
  children,
}: RosterSortableItemProps) {
  const sortable = useSortable({
    id,
    animateLayoutChanges: alwaysAnimate,
    transition: reducedMotion.matches ? null : reflow,
    attributes: { roleDescription: 'sortable agent' },
  })
  const { attributes, listeners, setActivatorNodeRef, isDragging, transform, transition } = sortable
  const row = useMemo(
    () => ({ ...attributes, ...listeners, ref: setActivatorNodeRef }),
    [attributes, listeners, setActivatorNodeRef],
  )

  const openAtRow = (event: KeyboardEvent | MouseEvent) => {
    event.preventDefault()
    onOpenMenu?.(event.currentTarget)
  }

  return (
    <li
      ref={sortable.setNodeRef}
      data-agent={id}
      aria-posinset={position}
      aria-setsize={count}
      data-sensitive={isSensitive || undefined}
      style={{
        transform: CSS.Transform.toString(transform && { ...transform, scaleX: 1, scaleY: 1 }),
        transition: isSettling && transition !== jump && !reducedMotion.matches ? settling : transition,
      }}
      className={mergeClassNames('relative rounded-lg', isDragging && 'z-10 scale-102 bg-rail shadow-menu')}
      onTransitionEnd={({ target, currentTarget, propertyName }) => {
        if (target === currentTarget && propertyName === property) onSettled()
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
      {children(row)}
    </li>
  )
}
