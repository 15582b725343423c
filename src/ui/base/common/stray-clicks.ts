import type { MouseEvent } from 'react'

const controlAt = ({ target }: MouseEvent) => (target as Element).closest('a, button, input, label, [tabindex]')

// There is one mouse.
let pressed: Element | null = null
let isStray = false

function drop(event: MouseEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

/**
 * For an element whose content comes and goes under the mouse: the second press of a double click counts only where the
 * first one has landed.
 */
export const withoutStrayClicks = {
  onMouseDownCapture(event: MouseEvent): void {
    const control = controlAt(event)
    isStray = event.detail > 1 && control !== pressed
    if (isStray) drop(event)
    else pressed = control
  },
  onClickCapture(event: MouseEvent): void {
    if (isStray && event.detail > 1) drop(event)
  },
}
