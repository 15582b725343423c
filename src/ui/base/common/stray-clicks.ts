const textField = 'input, textarea, [contenteditable="true"]'
const control = `${textField}, a, button, label, [tabindex]`

/** Pressed several times in a row, although each press may bring up another one. */
const repeatable = '[data-repeatable]'

/** A field may be another one once it has the focus. */
const isSame = (first: Element | null, second: Element | null) =>
  first === second || [textField, repeatable].some((kind) => first?.closest(kind) && second?.closest(kind))

/**
 * The second press of a double click counts only where the first one has landed. What has come to that place since was
 * not meant: the next row of a list, a dialog and the buttons in it, or what lies behind one that has closed. Nor does it
 * take back what the first one has opened or switched on.
 */
export function dropStrayClicks(): void {
  let before: Element | null = null
  let pressed: Element | null = null
  let isStray = false
  const drop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // A disabled button has no "mousedown", but whoever presses it until it is enabled means it.
  addEventListener(
    'pointerdown',
    ({ target }) => {
      before = pressed
      pressed = (target as Element).closest(control)
    },
    true,
  )
  addEventListener(
    'mousedown',
    (event) => {
      const isToggle = !pressed?.closest(textField) && (pressed?.ariaExpanded ?? pressed?.ariaPressed) != null
      isStray = event.detail > 1 && (!isSame(before, pressed) || isToggle)
      if (!isStray) return
      pressed = before
      drop(event)
    },
    true,
  )
  addEventListener('click', (event) => isStray && event.detail > 1 && drop(event), true)
}
