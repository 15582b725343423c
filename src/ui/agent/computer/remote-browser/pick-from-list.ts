import { makeListField } from '#shared/page-stream/page-scripts/list-field.ts'
import type { Size } from '#shared/page-stream/pointer.ts'
import type { PageList } from './client/snapshot.ts'

/** An invisible field over the one in the picture opens the same list there. Gives what was chosen, or null. */
export async function pickFromList(list: PageList, canvas: HTMLCanvasElement, viewport: Size): Promise<number | null> {
  const field = makeListField(list)
  const scale = canvas.clientWidth / viewport.width
  field.className = 'pointer-events-none absolute opacity-0'
  for (const side of ['left', 'top', 'width', 'height'] as const) field.style[side] = `${list[side] * scale}px`
  canvas.after(field)
  let isChosen = false
  field.addEventListener('change', () => (isChosen = true))
  try {
    field.focus({ preventScroll: true })
    field.showPicker()
    // No event tells that a list has closed.
    do await new Promise(requestAnimationFrame)
    while (field.matches(':open'))
    return isChosen ? field.selectedIndex : null
  } finally {
    field.remove()
  }
}
