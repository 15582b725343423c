/// <reference lib="dom" />
/// <reference lib="es2026.typedarrays" />
import type { PointerReport, Rect } from './stage-types.ts'

/** Hands over what the person does on the stage. `windowKeys` are typed past the web page, such as "Control+k". */
export function takeInput(windowKeys: readonly string[]): void {
  const { host, root, view, canvas, keys, say } = globalThis.pageStage!

  const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) => ({
    altKey,
    ctrlKey,
    metaKey,
    shiftKey,
  })
  const placeIn = ({ left, top }: Pick<DOMRect, 'left' | 'top'>, event: MouseEvent): Pick<Rect, 'x' | 'y'> => ({
    x: event.clientX - left,
    y: event.clientY - top,
  })
  const pointer = (kind: PointerReport['kind'], event: MouseEvent) => {
    const { deltaX = 0, deltaY = 0, deltaMode = 0 } = event as Partial<WheelEvent>
    say({
      type: 'pointer',
      kind,
      ...placeIn(view.getBoundingClientRect(), event),
      button: event.button,
      buttons: event.buttons,
      modifiers: modifiersOf(event),
      time: event.timeStamp,
      deltaX,
      deltaY,
      deltaMode,
    })
  }

  let moved: MouseEvent | null = null
  const sendMove = () => {
    if (moved) pointer('move', moved)
    moved = null
  }
  canvas.addEventListener('pointerdown', (event) => {
    event.preventDefault()
    canvas.setPointerCapture(event.pointerId)
    keys.focus({ preventScroll: true })
    sendMove()
    pointer('down', event)
  })
  canvas.addEventListener('pointerup', (event) => {
    sendMove()
    pointer('up', event)
  })
  canvas.addEventListener('pointermove', (event) => {
    // A second button is pressed while the first one is held.
    if (event.button !== -1) pointer(event.buttons & (1 << [0, 2, 1][event.button]!) ? 'down' : 'up', event)
    else {
      if (!moved) requestAnimationFrame(sendMove)
      moved = event
    }
  })
  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      pointer('wheel', event)
    },
    { passive: false },
  )
  canvas.addEventListener('contextmenu', (event) => event.preventDefault())

  // Tab comes in at the page's first field, or at its last.
  let tab: KeyboardEvent | null = null
  addEventListener(
    'keydown',
    (event) => {
      tab = event.key === 'Tab' ? event : null
      setTimeout(() => (tab = null))
    },
    { capture: true },
  )
  keys.addEventListener('focus', () => tab && say({ type: 'enter', isBack: tab.shiftKey }))

  keys.addEventListener('compositionupdate', (event) => say({ type: 'compose', text: event.data }))
  keys.addEventListener('compositionend', (event) => {
    say({ type: 'insert', text: event.data })
    keys.value = ''
  })
  // Text that comes without a key: an emoji picker, dictation.
  keys.addEventListener('input', (event) => {
    const { isComposing, inputType } = event as InputEvent
    if (isComposing || inputType === 'insertCompositionText') return
    if (keys.value) say({ type: 'insert', text: keys.value })
    keys.value = ''
  })
  keys.addEventListener('paste', async (event) => {
    event.preventDefault()
    const { clipboardData } = event
    if (!clipboardData) return
    const text = clipboardData.getData('text/plain')
    const html = clipboardData.getData('text/html')
    const file = [...clipboardData.files].find(({ type }) => type === 'image/png')
    const image = file && new Uint8Array(await file.arrayBuffer()).toBase64()
    if (text || html || image) say({ type: 'paste', content: { text, html, ...(image && { image }) } })
  })

  /** Keyboards of other scripts have the letters of shortcuts too. */
  const letterOf = ({ key, keyCode }: KeyboardEvent) =>
    keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode).toLowerCase() : key
  const nameOf = (event: KeyboardEvent) =>
    [
      event.ctrlKey && 'Control',
      event.metaKey && 'Meta',
      event.altKey && 'Alt',
      event.shiftKey && 'Shift',
      letterOf(event),
    ]
      .filter(Boolean)
      .join('+')
  /** As the browser tells them itself: where the V lies depends on the layout, and some have none. */
  const pasteKeys = { v: 86, insert: 45 }
  const isPaste = ({ ctrlKey, altKey, shiftKey, keyCode }: KeyboardEvent) =>
    !altKey && (ctrlKey ? keyCode === pasteKeys.v : shiftKey && keyCode === pasteKeys.insert)
  globalThis.takeWebPageKey = (event) => {
    if (event.target !== host || root.activeElement !== keys || windowKeys.includes(nameOf(event))) return
    event.stopImmediatePropagation()
    if (event.isComposing || event.keyCode === 229) return
    // Without its default no paste event follows.
    if (isPaste(event)) return
    event.preventDefault()
    say({
      type: 'key',
      isDown: event.type === 'keydown',
      key: event.key,
      code: event.code,
      keyCode: event.keyCode,
      location: event.location,
      isRepeat: event.repeat,
      ...modifiersOf(event),
    })
  }
}
