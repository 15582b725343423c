const control = 'a, button, input, label, [tabindex]'
const textField = 'input, textarea, [contenteditable="true"]'

/**
 * The second press of a double click counts only where the first one has landed. What has come to that place since was
 * not meant: the next row of a list, a dialog and the buttons in it, or what lies behind one that has closed. Nor does it
 * close what the first one has opened.
 */
export function dropStrayClicks(): void {
  let pressed: Element | null = null
  let wasText = false
  let isStray = false
  const drop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener(
    'mousedown',
    (event) => {
      const target = event.target as Element
      const next = target.closest(control)
      const isText = target.closest(textField) !== null
      // A field may be another one once it has the focus.
      const isSame = next === pressed || (isText && wasText)
      const isOpener = !isText && next?.ariaExpanded != null
      isStray = event.detail > 1 && (!isSame || isOpener)
      if (isStray) return drop(event)
      pressed = next
      wasText = isText
    },
    true,
  )
  addEventListener('click', (event) => isStray && event.detail > 1 && drop(event), true)
}
