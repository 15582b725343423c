const textField = 'input, textarea, [contenteditable="true"]'
/** Covers the window while a menu is open. Nobody sees it, and a press there only closes the menu. */
const menuSheet = '[role="presentation"][data-base-ui-inert]:not([data-open])'
const control = `${textField}, a, button, label, [tabindex]`

/** Pressed several times in a row, although each press may bring up another one. */
const repeatable = '[data-repeatable]'
/** The same, but not with a double click, such as what closes one tab after the other. */
const oneByOne = '[data-one-by-one]'

/** Undefined for a press that brings up nothing. */
type Pressed = Element | null | undefined

const isToggle = (element: Pressed) => (element?.ariaExpanded ?? element?.ariaPressed) != null

/** Whether the second of two presses was not meant for what it meets. `count` says how many there were so far. */
function isStrayPress(first: Pressed, second: Pressed, count: number, isQuick: boolean): boolean {
  const areBoth = (kind: string) => Boolean(first?.closest(kind) && second?.closest(kind))
  // A field may be another one once it has the focus.
  if (first === undefined || areBoth(textField) || areBoth(repeatable)) return false
  if (first === second) return isQuick && isToggle(second)
  // Slow hands need longer for a double click than quick ones for the next thing of a series.
  return areBoth(oneByOne) ? isQuick && count === 2 : isQuick || count === 2
}

/**
 * The second press of a double click counts only where the first one has landed. What has come to that place since was
 * not meant: the next row of a list, a dialog and the buttons in it, or what lies behind one that has closed. Nor does it
 * take back what the first one has opened or switched on. Whoever goes on after more than `quickMs` has seen what is there.
 */
export function dropStrayClicks(quickMs = 300): void {
  let before: Pressed = null
  let pressed: Pressed = null
  let pressedAt = -Infinity
  let isQuick = false
  let isStray = false
  const drop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // A disabled button has no "mousedown", but whoever presses it until it is enabled means it.
  addEventListener(
    'pointerdown',
    ({ target, timeStamp }) => {
      const element = target as Element
      before = pressed
      pressed = element.matches(menuSheet) ? undefined : element.closest(control)
      isQuick = timeStamp - pressedAt < quickMs
      pressedAt = timeStamp
      isStray = false
    },
    true,
  )
  addEventListener(
    'mousedown',
    (event) => {
      isStray = event.detail > 1 && isStrayPress(before, pressed, event.detail, isQuick)
      if (!isStray) return
      pressed = before
      drop(event)
    },
    true,
  )
  addEventListener('click', (event) => isStray && event.detail > 1 && drop(event), true)
}
