/** Somebody who only reads touches the mouse now and then. */
const patienceMs = 20_000

let isAlone = false

/** Nobody has touched the window for a while. What moves there all day long then does with less of the processor. */
export const isLeftAlone = () => isAlone

/** Also lets the caret rest, as GTK does: each blink is a frame to draw. */
export function watchForTouch(): () => void {
  const watching = new AbortController()
  let touchedAt = performance.now()
  let field: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout>

  const look = () => {
    const rest = touchedAt + patienceMs - performance.now()
    if (rest > 0) {
      timer = setTimeout(look, rest)
      return
    }
    isAlone = true
    field = document.activeElement as HTMLElement | null
    field?.style.setProperty('caret-animation', 'manual')
  }
  const wake = () => {
    isAlone = false
    field?.style.removeProperty('caret-animation')
    field = null
  }
  const touch = () => {
    touchedAt = performance.now()
    if (!isAlone) return
    wake()
    look()
  }
  for (const type of ['pointermove', 'pointerdown', 'wheel', 'keydown', 'focus'])
    addEventListener(type, touch, { signal: watching.signal, capture: true, passive: true })
  look()
  return () => {
    watching.abort()
    clearTimeout(timer)
    wake()
  }
}
