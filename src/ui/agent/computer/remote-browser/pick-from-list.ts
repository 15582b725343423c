import type { Size } from '#shared/page-stream/pointer.ts'
import type { PageList } from './client/snapshot.ts'

function fieldOf({ options, index }: PageList): HTMLSelectElement {
  const field = document.createElement('select')
  let place: HTMLElement = field
  let lastGroup: string | null = null
  for (const { label, isDisabled, group } of options) {
    if (group !== lastGroup) {
      place = group === null ? field : Object.assign(document.createElement('optgroup'), { label: group })
      if (place !== field) field.append(place)
      lastGroup = group
    }
    place.append(Object.assign(document.createElement('option'), { textContent: label, disabled: isDisabled }))
  }
  field.selectedIndex = index
  return field
}

/** An invisible field over the one in the picture opens the same list there. Gives what was chosen, or null. */
export async function pickFromList(list: PageList, canvas: HTMLCanvasElement, viewport: Size): Promise<number | null> {
  const field = fieldOf(list)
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
