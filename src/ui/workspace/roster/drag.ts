import {
  type Announcements,
  closestCenter,
  type DndContextProps,
  type KeyboardCodes,
  KeyboardSensor,
  type Modifier,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import { sortableKeyboardCoordinates } from '@dnd-kit/sortable'
import { useRef, useState } from 'react'

/** Enter opens the agent, so Space alone picks a row up. */
const keyboardCodes: KeyboardCodes = { start: ['Space'], end: ['Space', 'Enter'], cancel: ['Escape'] }

const keepInColumn: Modifier = ({ transform }) => ({ ...transform, x: 0 })

const screenReaderInstructions = {
  draggable: 'Press Space to move this agent with the arrow keys, Space again to put it down, Escape to leave it.',
}

export interface RosterDragOptions {
  /** The rows as they are listed. */
  ids: readonly string[]
  nameOf: (id: string) => string
  onStart: () => void
  onDrop: (id: string, targetId: string | null) => void
}

/** Rows follow the mouse, a finger after a short hold, or the arrow keys. */
export function useRosterDrag({ ids, nameOf, onStart, onDrop }: RosterDragOptions) {
  const [activeId, setActiveId] = useState<string | null>(null)
  const stopWatchingFocus = useRef<(() => void) | null>(null)
  const sensors = useSensors(
    useSensor(MouseSensor, { activationConstraint: { distance: 6 } }),
    useSensor(TouchSensor, { activationConstraint: { delay: 250, tolerance: 5 } }),
    useSensor(KeyboardSensor, { keyboardCodes, coordinateGetter: sortableKeyboardCoordinates }),
  )

  function finish(activatorEvent: Event) {
    stopWatchingFocus.current?.()
    setActiveId(null)
    if (!(activatorEvent instanceof KeyboardEvent)) suppressNextClick()
  }

  const context: DndContextProps = {
    sensors,
    modifiers: [keepInColumn],
    collisionDetection: closestCenter,
    accessibility: { announcements: describeDrag(ids, nameOf), screenReaderInstructions, restoreFocus: false },
    onDragStart({ active, activatorEvent }) {
      setActiveId(String(active.id))
      if (activatorEvent instanceof KeyboardEvent) {
        stopWatchingFocus.current = cancelWhenFocusLeaves(activatorEvent.target)
      }
      onStart()
    },
    onDragEnd({ active, over, activatorEvent }) {
      finish(activatorEvent)
      onDrop(String(active.id), over && String(over.id))
    },
    onDragCancel: ({ activatorEvent }) => finish(activatorEvent),
  }
  return { activeId, context }
}

/** The press that dragged a row ends with a click, which must not open an agent. */
function suppressNextClick(): void {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  addEventListener('pointerdown', () => end.abort(), options)
  addEventListener(
    'click',
    (event) => {
      // A key clicks too, without a press that could have dragged.
      if (event.detail === 0) return
      event.preventDefault()
      event.stopPropagation()
      end.abort()
    },
    options,
  )
}

/** Returns the operation that stops watching. */
function cancelWhenFocusLeaves(row: EventTarget | null): () => void {
  const end = new AbortController()
  // The sensor cannot be ended from outside, but it ends itself when its window is hidden.
  const cancel = () => void dispatchEvent(new Event('visibilitychange'))
  row?.addEventListener('blur', cancel, { once: true, signal: end.signal })
  return () => end.abort()
}

function describeDrag(ids: readonly string[], nameOf: (id: string) => string): Announcements {
  const name = ({ id }: { id: string | number }) => nameOf(String(id))
  const place = ({ id }: { id: string | number }) => `position ${ids.indexOf(String(id)) + 1} of ${ids.length}`
  return {
    // The row is at once over its own place, which says that it was picked up.
    onDragStart: () => undefined,
    onDragOver: ({ active, over }) => (over ? `${name(active)} picked up, over ${place(over)}.` : undefined),
    onDragEnd: ({ active, over }) => `${name(active)} put down at ${place(over ?? active)}.`,
    onDragCancel: ({ active }) => `${name(active)} stays at ${place(active)}.`,
  }
}
