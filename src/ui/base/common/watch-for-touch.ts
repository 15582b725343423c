import { isLeftAlone, setLeftAlone } from './left-alone.ts'

/** Somebody who only reads touches the mouse now and then. */
const patienceMs = 20_000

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
    setLeftAlone(true)
    field = document.activeElement as HTMLElement | null
    field?.style.setProperty('caret-animation', 'manual')
  }
  const wake = () => {
    setLeftAlone(false)
    field?.style.removeProperty('caret-animation')
    field = null
  }
  const touch = () => {
    touchedAt = performance.now()
    if (!isLeftAlone()) return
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
