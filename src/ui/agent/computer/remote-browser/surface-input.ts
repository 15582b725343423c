import { createHeldKeys, cdpModifiers, type KeyInput, type KeyPress, shortcutLetter } from '#shared/page-stream/keys.ts'
import {
  createClickCounter,
  heldButton,
  mapToViewport,
  pressedButton,
  type Size,
  wheelUnit,
} from '#shared/page-stream/pointer.ts'
import { copyText } from '#ui/conversation/markdown/copy-text.ts'
import { mayTakeFocus } from '../may-take-focus.ts'
import type { PageKind, RemoteBrowserClient } from './client/snapshot.ts'
import { pickFromList } from './pick-from-list.ts'

export interface SurfaceInputOptions {
  readonly client: Pick<RemoteBrowserClient, 'input' | 'copy' | 'takeList' | 'chooseFromList'>
  readonly kind: PageKind
  readonly canvas: HTMLCanvasElement
  /** Takes the keyboard for the page. */
  readonly field: HTMLTextAreaElement
  readonly viewportOf: (kind: PageKind) => Size | null
}

const pointerTypes = {
  pointerdown: 'mousePressed',
  pointermove: 'mouseMoved',
  pointerup: 'mouseReleased',
  pointercancel: 'mouseReleased',
} as const

/** AltGr types a character, and is no shortcut. */
function pressOf(event: KeyboardEvent): KeyPress {
  const { key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey } = event
  const isTyping = event.getModifierState('AltGraph')
  return { key, code, keyCode, metaKey, shiftKey, altKey: altKey && !isTyping, ctrlKey: ctrlKey && !isTyping }
}

/** Hands what the person does with mouse and keyboard to the remote page. Returns the function that ends it. */
export function listenToSurface({ client, kind, canvas, field, viewportOf }: SurfaceInputOptions): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal }
  const countClicks = createClickCounter()
  const keys = createHeldKeys()
  let clickCount = 1

  const pointOf = (event: MouseEvent) =>
    mapToViewport({ x: event.clientX, y: event.clientY }, canvas.getBoundingClientRect(), viewportOf(kind) ?? canvas)

  async function showList(): Promise<void> {
    const list = await client.takeList(kind)
    if (!list || document.activeElement !== field) return
    // The window opens no list when the computer has taken long to answer the click.
    const index = await pickFromList(list, canvas, viewportOf(kind) ?? canvas).catch(() => null)
    if (document.activeElement === document.body) field.focus({ preventScroll: true })
    if (index !== null) await client.chooseFromList(index, kind)
  }

  function sendPointer(event: PointerEvent): void {
    event.preventDefault()
    const type = pointerTypes[event.type as keyof typeof pointerTypes]
    const isMove = type === 'mouseMoved'
    if (type === 'mousePressed') {
      field.focus({ preventScroll: true })
      canvas.setPointerCapture(event.pointerId)
      clickCount = countClicks({ x: event.clientX, y: event.clientY }, event.timeStamp)
    }
    const { buttons } = event
    const button = isMove ? heldButton(buttons) : pressedButton(event.button)
    const modifiers = cdpModifiers(event)
    const taken = client.input(
      'Input.dispatchMouseEvent',
      { type, ...pointOf(event), button, buttons, modifiers, ...(!isMove && { clickCount }) },
      kind,
    )
    if (type === 'mouseReleased' && button === 'left') taken.then(showList).catch(() => undefined)
  }

  function sendWheel(event: WheelEvent): void {
    event.preventDefault()
    if (mayTakeFocus(canvas)) field.focus({ preventScroll: true })
    const unit = wheelUnit(event.deltaMode, canvas.clientHeight)
    const deltas = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit }
    const modifiers = cdpModifiers(event)
    void client.input('Input.dispatchMouseEvent', { type: 'mouseWheel', ...pointOf(event), ...deltas, modifiers }, kind)
  }

  const sendKey = (input: KeyInput | null) => {
    if (input) void client.input('Input.dispatchKeyEvent', input, kind)
  }

  /** Answers whether the keys of the clipboard were meant. */
  function useClipboard(event: KeyboardEvent): boolean {
    if (!(event.ctrlKey || event.metaKey) || event.altKey) return false
    const letter = shortcutLetter(event)
    // The browser pastes into the field, which passes it on.
    if (letter === 'V') return true
    if (letter !== 'C' && letter !== 'X') return false
    event.preventDefault()
    if (event.type === 'keyup') return true
    const press = pressOf(event)
    client
      .copy(kind)
      .then((text) => {
        const isCopied = text === '' || copyText(text)
        // Only what was copied may be cut.
        if (!isCopied || letter !== 'X') return
        sendKey(keys.down(press))
        sendKey(keys.up(press))
      })
      .catch(() => undefined)
    return true
  }

  function pressKey(event: KeyboardEvent): void {
    if (event.isComposing || useClipboard(event)) return
    const press = pressOf(event)
    const input = event.type === 'keydown' ? keys.down(press) : keys.up(press)
    if (!input) return
    event.preventDefault()
    sendKey(input)
  }

  /** What came without keys: composed characters, and those that the system puts in. */
  function sendTyped(): void {
    const text = field.value
    field.value = ''
    if (text) void client.input('Input.insertText', { text }, kind)
  }

  for (const type of Object.keys(pointerTypes) as (keyof typeof pointerTypes)[]) {
    canvas.addEventListener(type, sendPointer, options)
  }
  canvas.addEventListener('wheel', sendWheel, { ...options, passive: false })
  canvas.addEventListener('contextmenu', (event) => event.preventDefault(), options)
  field.addEventListener('keydown', pressKey, options)
  field.addEventListener('keyup', pressKey, options)
  field.addEventListener('input', (event) => (event as InputEvent).isComposing || sendTyped(), options)
  field.addEventListener('compositionend', sendTyped, options)
  field.addEventListener(
    'paste',
    (event) => {
      event.preventDefault()
      const text = event.clipboardData?.getData('text/plain')
      if (text) void client.input('Input.insertText', { text }, kind)
    },
    options,
  )
  // Also when the window is left.
  field.addEventListener('blur', () => keys.release().forEach(sendKey), options)
  return () => {
    keys.release().forEach(sendKey)
    listening.abort()
  }
}
