import {
  type Announcements,
  closestCenter,
  type DndContextProps,
  type KeyboardCodes,
  KeyboardSensor,
  type KeyboardSensorProps,
  type Modifier,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import { sortableKeyboardCoordinates } from '@dnd-kit/sortable'

/** Enter opens the agent, so Space alone picks a row up. */
const keyboardCodes: KeyboardCodes = { start: ['Space'], end: ['Space', 'Enter'], cancel: ['Escape'] }

/** With others at each render, every row would be drawn again. */
const sensorOptions = {
  mouse: { activationConstraint: { distance: 6 } },
  touch: { activationConstraint: { delay: 250, tolerance: 5 } },
  keyboard: { keyboardCodes, coordinateGetter: sortableKeyboardCoordinates },
}

const keepInColumn: Modifier = ({ transform }) => ({ ...transform, x: 0 })

const screenReaderInstructions = {
  draggable: 'Press Space to move this agent with the arrow keys, Space again to put it down, Escape to leave it.',
}

/** Whoever leaves the row that the keyboard has picked up leaves the move too. */
class RowKeyboardSensor extends KeyboardSensor {
  constructor(props: KeyboardSensorProps) {
    const end = new AbortController()
    const ending = (report: () => void) => () => {
      end.abort()
      report()
    }
    super({ ...props, onEnd: ending(props.onEnd), onCancel: ending(props.onCancel) })
    // What the sensor does on Escape. It has no other name for it.
    const cancel = (event: Event) => this['handleCancel'](event)
    props.event.target?.addEventListener('blur', cancel, { signal: end.signal })
  }
}

export interface RosterDragOptions {
  /** The rows as they are listed. */
  ids: readonly string[]
  nameOf: (id: string) => string
  onStart: (id: string) => void
  onDrop: (id: string, targetId: string | null) => void
  onCancel: () => void
}

/** Rows follow the mouse, a finger after a short hold, or the arrow keys. */
export function useRosterDrag({ ids, nameOf, onStart, onDrop, onCancel }: RosterDragOptions): DndContextProps {
  const sensors = useSensors(
    useSensor(MouseSensor, sensorOptions.mouse),
    useSensor(TouchSensor, sensorOptions.touch),
    useSensor(RowKeyboardSensor, sensorOptions.keyboard),
  )

  function finish(activatorEvent: Event) {
    if (!(activatorEvent instanceof KeyboardEvent)) suppressNextClick()
  }

  return {
    sensors,
    modifiers: [keepInColumn],
    collisionDetection: closestCenter,
    accessibility: { announcements: describeDrag(ids, nameOf), screenReaderInstructions, restoreFocus: false },
    onDragStart: ({ active }) => onStart(String(active.id)),
    onDragEnd({ active, over, activatorEvent }) {
      finish(activatorEvent)
      onDrop(String(active.id), over && String(over.id))
    },
    onDragCancel({ activatorEvent }) {
      finish(activatorEvent)
      onCancel()
    },
  }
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
