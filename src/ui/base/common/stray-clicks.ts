const textField = 'input, textarea, [contenteditable="true"]'
const control = `${textField}, a, button, label, [tabindex]`
/** Covers the window while a menu is open. Nobody sees it, and a press there only closes the menu. */
const menuSheet = '[role="presentation"][data-base-ui-inert]:not([data-open])'

/** Pressed several times in a row, although each press may bring up another one. */
const repeatable = '[data-repeatable]'
/** The same, but not with a double click, such as what closes one tab after the other. */
const oneByOne = '[data-one-by-one]'

/** The second press of a double click comes sooner after what the first one has done. */
const doubleClickMs = 200
/** Whoever sees something new needs so long not to press it. */
const readingMs = 400

type Pressed = Element | null | undefined

const isToggle = (element: Pressed) => (element?.ariaExpanded ?? element?.ariaPressed) != null

/** How long what is pressed must have been there as it is now. */
function dueMs(first: Pressed, second: Pressed): number {
  const areBoth = (kind: string) => first?.closest(kind) && second?.closest(kind)
  // A field may be another one once it has the focus.
  if (first === undefined || areBoth(textField) || areBoth(repeatable)) return 0
  if (first === second) return isToggle(second) ? doubleClickMs : 0
  return areBoth(oneByOne) ? doubleClickMs : readingMs
}

/**
 * The second press of a double click counts only where the first one has landed. What has come to that place since was
 * not meant: the next row of a list, a dialog and the buttons in it, or what lies behind one that has closed. Nor does it
 * take back what the first one has opened or switched on. `pace` gives slow hands more time.
 */
export function dropStrayClicks(pace = 1): void {
  /** Undefined after a press that brings up nothing. */
  let before: Pressed
  let pressed: Pressed
  let hovered: Pressed
  let changedAt = -Infinity
  let isStray = false
  const controlOf = ({ target }: Event) => (target as Element).closest(control)
  const drop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // The mouse rests, and something else comes to its place.
  addEventListener(
    'pointerover',
    (event) => {
      const now = controlOf(event)
      if (now !== hovered) changedAt = event.timeStamp
      hovered = now
    },
    true,
  )
  // A disabled button has no "mousedown", but whoever presses it until it is enabled means it.
  addEventListener(
    'pointerdown',
    (event) => {
      before = pressed
      pressed = (event.target as Element).matches(menuSheet) ? undefined : controlOf(event)
      isStray = false
    },
    true,
  )
  addEventListener(
    'mousedown',
    (event) => {
      isStray = event.detail > 1 && event.timeStamp - changedAt < pace * dueMs(before, pressed)
      if (!isStray) return
      pressed = before
      drop(event)
    },
    true,
  )
  addEventListener(
    'click',
    (event) => {
      if (isStray && event.detail > 1) return drop(event)
      changedAt = event.timeStamp
      // The browser counts the clicks at one place, and whoever asks wants those on one thing.
      if (before !== pressed && event.detail > 1) Object.defineProperty(event, 'detail', { value: 1 })
    },
    true,
  )
}
