import { DndContext } from '@dnd-kit/core'
import {
  type AnimateLayoutChanges,
  defaultAnimateLayoutChanges,
  SortableContext,
  useSortable,
  verticalListSortingStrategy,
} from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { useLayoutEffect, useMemo } from 'react'
import { type RosterDragOptions, useRosterDrag } from './drag.ts'
import type { RowMotion } from './sortable-item.tsx'

const property = 'transform'
const reflow = { duration: 200, easing: 'cubic-bezier(0.25, 1, 0.5, 1)' }
const settling = `${property} 320ms cubic-bezier(0.34, 1.56, 0.64, 1)`
/** How the toolkit asks for a jump, from which the row then moves. */
const jump = CSS.Transition.toString({ property, duration: 0, easing: 'linear' })

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

/** Rows also move to their places after a move from the menu, or by somebody else. */
const alwaysAnimate: AnimateLayoutChanges = (change) => defaultAnimateLayoutChanges({ ...change, wasDragging: true })

interface RowLinkOptions {
  /** The element of the row in the list. */
  readonly elementOf: (id: string) => HTMLElement | null
  /** Null when the row has gone. */
  readonly onMotion: (id: string, motion: RowMotion | null) => void
}

export interface RowDraggingProps extends RosterDragOptions, RowLinkOptions {
  /** The rows that are drawn. */
  drawnIds: readonly string[]
  settlingId: string | null
}

/**
 * Lets the rows of a list be dragged. It stands beside the list and not around it, so that the rows are there before it
 * and stay the same elements when it comes.
 */
export function RowDragging({ drawnIds, settlingId, elementOf, onMotion, ...drag }: RowDraggingProps) {
  return (
    <DndContext {...useRosterDrag(drag)}>
      <SortableContext items={drag.ids as string[]} strategy={verticalListSortingStrategy}>
        {drawnIds.map((id) => (
          <RowLink key={id} id={id} isSettling={id === settlingId} elementOf={elementOf} onMotion={onMotion} />
        ))}
      </SortableContext>
    </DndContext>
  )
}

function RowLink({ id, isSettling, elementOf, onMotion }: RowLinkOptions & { id: string; isSettling: boolean }) {
  const sortable = useSortable({
    id,
    animateLayoutChanges: alwaysAnimate,
    transition: reducedMotion.matches ? null : reflow,
    attributes: { roleDescription: 'sortable agent' },
  })
  const { attributes, listeners, setNodeRef, setActivatorNodeRef, isDragging } = sortable
  const handle = useMemo(() => ({ ...attributes, ...listeners }), [attributes, listeners])
  const transform = CSS.Transform.toString(sortable.transform && { ...sortable.transform, scaleX: 1, scaleY: 1 })
  const transition =
    isSettling && sortable.transition !== jump && !reducedMotion.matches ? settling : sortable.transition

  // Each time, since the field for a new name takes the place of the row.
  useLayoutEffect(() => {
    const element = elementOf(id)
    setNodeRef(element)
    setActivatorNodeRef(element?.querySelector('button') ?? null)
  })
  useLayoutEffect(
    () => onMotion(id, { handle, isDragging, transform, transition }),
    [id, onMotion, handle, isDragging, transform, transition],
  )
  useLayoutEffect(() => () => onMotion(id, null), [id, onMotion])
  return null
}
