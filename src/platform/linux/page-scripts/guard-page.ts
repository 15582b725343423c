/// <reference lib="dom" />
import type { EditCommand } from '../../web-view-contract.ts'
import type { StageReport } from '../embedded-view/page-scripts/stage-types.ts'

interface PageSize {
  readonly width: number
  readonly height: number
}

export type GuardReport =
  | ({ readonly type: 'state'; readonly isFocused: boolean; readonly isVisible: boolean } & PageSize)
  | ({ readonly type: 'resize' } & PageSize)
  | { readonly type: 'move' }
  | { readonly type: 'navigate' | 'open'; readonly address: string }
  | { readonly type: 'linkMenu'; readonly address: string; readonly x: number; readonly y: number }
  | { readonly type: 'textMenu'; readonly commands: readonly EditCommand[]; readonly x: number; readonly y: number }
  | { readonly type: 'webPage'; readonly message: StageReport }

/**
 * Runs in every frame, in a world that the page cannot see. Keeps the browser's own behaviour away from the window:
 * its shortcuts but for zoom and text, its menus, new windows, dropped files and navigations.
 */
export function guardPage(binding: string): void {
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!
  const report = (message: GuardReport) => post(JSON.stringify(message))

  const linkOf = (event: Event) =>
    event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href !== '') as
      | HTMLAnchorElement
      | undefined

  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null || !event.cancelable) return
    event.preventDefault()
    report({ type: 'navigate', address: event.destination.url })
  })

  // After the page's own listeners: a link that the page handles itself stays the page's.
  const keepInWindow = (event: MouseEvent) => {
    const link = linkOf(event)
    if (!link || event.defaultPrevented || event.button > 1) return
    const hasModifier = event.ctrlKey || event.shiftKey || event.altKey || event.metaKey
    const opensWindow = !['', '_self', '_top', '_parent'].includes(link.target)
    if (!hasModifier && event.button === 0 && !opensWindow) return
    event.preventDefault()
    report({ type: 'open', address: link.href })
  }
  addEventListener('click', keepInWindow)
  addEventListener('auxclick', keepInWindow)

  const refuseDrop = (event: DragEvent) => {
    const [target] = event.composedPath()
    const isEditable =
      target instanceof HTMLInputElement ||
      target instanceof HTMLTextAreaElement ||
      (target instanceof HTMLElement && target.isContentEditable)
    if (event.defaultPrevented || (isEditable && !event.dataTransfer?.types.includes('Files'))) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  }
  addEventListener('dragover', refuseDrop)
  addEventListener('drop', refuseDrop)

  const fieldCommands = (field: HTMLInputElement | HTMLTextAreaElement): EditCommand[] => {
    const isText =
      field instanceof HTMLTextAreaElement || /^(?:text|search|url|tel|email|password|number)$/.test(field.type)
    if (!isText || field.disabled) return []
    // Some kinds of field do not tell their selection.
    const isSelected = field.selectionStart === null || field.selectionStart !== field.selectionEnd
    const mayCopy = isSelected && field.type !== 'password'
    // One that nobody sees only passes on what it is given, such as that of a terminal.
    const isSeen = getComputedStyle(field).opacity !== '0'
    const commands: Record<EditCommand, boolean> = {
      cut: mayCopy && isSeen && !field.readOnly,
      copy: mayCopy,
      paste: !field.readOnly,
      selectAll: isSeen && field.value !== '',
    }
    return (Object.keys(commands) as EditCommand[]).filter((command) => commands[command])
  }

  /** What can be done with the text there: that of a field, or what is selected on the page. */
  const editCommandsFor = (event: MouseEvent): EditCommand[] => {
    // A terminal has just laid its own field under the pointer.
    const target = document.elementFromPoint(event.clientX, event.clientY) ?? event.target
    if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return fieldCommands(target)
    const selection = getSelection()
    const isSelected =
      target instanceof Node && !selection?.isCollapsed && selection?.containsNode(target, true) === true
    if (target instanceof HTMLElement && target.isContentEditable) {
      return isSelected ? ['cut', 'copy', 'paste', 'selectAll'] : ['paste', 'selectAll']
    }
    return isSelected && String(selection).trim() !== '' ? ['copy', 'selectAll'] : []
  }

  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const place = { x: event.clientX, y: event.clientY }
    const link = linkOf(event)
    const commands = editCommandsFor(event)
    if (link && !commands.includes('copy')) report({ type: 'linkMenu', address: link.href, ...place })
    else if (commands.length > 0) report({ type: 'textMenu', commands, ...place })
  })

  const editingKeys = new Set(
    'a c x v z y ArrowLeft ArrowRight ArrowUp ArrowDown Home End Backspace Delete Enter Insert'.split(' '),
  )
  const shiftedEditingKeys = new Set(
    'v z ArrowLeft ArrowRight ArrowUp ArrowDown Home End Backspace Enter Insert'.split(' '),
  )
  const zoomKeys = new Set('+ = - _ 0'.split(' '))
  // Those of 0, = and -, where French and Thai keyboards have letters.
  const zoomKeyCodes = new Set([48, 187, 189])
  const isBrowserShortcut = (event: KeyboardEvent) => {
    if (event.getModifierState('AltGraph')) return false
    // Keyboards of other scripts have the letters of shortcuts too.
    const isLetter = event.keyCode >= 65 && event.keyCode <= 90
    const key = isLetter ? String.fromCharCode(event.keyCode).toLowerCase() : event.key
    if (event.ctrlKey && !event.altKey && (zoomKeys.has(key) || zoomKeyCodes.has(event.keyCode))) return false
    // With F7 a caret walks through the text, so that it can be selected without a mouse.
    if (key === 'F7') return event.ctrlKey || event.altKey || event.shiftKey
    if (/^F\d+$/.test(key)) return !(key === 'F4' && event.altKey) && !(key === 'F10' && event.shiftKey)
    if (key.startsWith('Browser') || (key === 'Escape' && event.shiftKey)) return true
    if (event.altKey) return key !== 'Alt'
    return event.ctrlKey && key !== 'Control' && !(event.shiftKey ? shiftedEditingKeys : editingKeys).has(key)
  }
  // What is typed into a web page within ours is not for ours. Nobody else may see it first.
  for (const type of ['keydown', 'keyup'] as const) {
    addEventListener(type, (event) => globalThis.takeWebPageKey?.(event), { capture: true })
  }
  addEventListener('keydown', (event) => isBrowserShortcut(event) && event.preventDefault(), { capture: true })

  if (window !== window.top) return

  const size = () => ({ width: innerWidth, height: innerHeight })
  const reportState = () =>
    report({
      type: 'state',
      isFocused: document.hasFocus(),
      isVisible: document.visibilityState === 'visible',
      ...size(),
    })
  addEventListener('focus', reportState)
  addEventListener('blur', reportState)
  document.addEventListener('visibilitychange', reportState)
  addEventListener('resize', () => report({ type: 'resize', ...size() }))
  reportState()

  // A move raises no event. Here the comparison costs far less than asking from outside.
  let lastPlace = ''
  setInterval(() => {
    const place = `${screenX},${screenY}`
    if (place !== lastPlace) report({ type: 'move' })
    lastPlace = place
  }, 250)
}
