/** What stood in a message box at the last Enter, until the person writes on. */
const entered = new WeakMap<EventTarget, string>()

function textBeforeCaret(field: Element | null): string {
  if (field instanceof HTMLTextAreaElement) return field.value.slice(0, field.selectionStart)
  const selection = getSelection()
  if (!field || !selection?.rangeCount) return ''
  const range = selection.getRangeAt(0).cloneRange()
  range.collapse(true)
  range.setStart(field, 0)
  const content = range.cloneContents()
  for (const lineBreak of content.querySelectorAll('br')) lineBreak.replaceWith('\n')
  return content.textContent
}

/** As if the person had done it. An editor does it by itself, and the browser elsewhere. */
function edit(field: Element, inputType: string, command: string, data?: string): void {
  const event = new InputEvent('beforeinput', { inputType, data, bubbles: true, cancelable: true })
  if (field.dispatchEvent(event)) document.execCommand(command, false, data)
}

type Writing = InputEvent | ClipboardEvent | CompositionEvent

function isText(event: Writing): boolean {
  if (event instanceof InputEvent) return event.inputType === 'insertText'
  return !(event instanceof ClipboardEvent) || event.clipboardData?.files.length === 0
}

function breakLine(event: Writing): void {
  const box = event.currentTarget!
  const text = entered.get(box)
  if (!text) return
  entered.delete(box)
  const field = document.activeElement
  const before = textBeforeCaret(field)
  if (!field || !isText(event) || !before.endsWith(text) || !/[^\n]$/.test(before)) return

  const letters = event instanceof InputEvent ? event.data : null
  edit(field, 'insertText', 'insertText', `\n${letters ?? ''}`)
  if (letters !== null) {
    // The browser has already fixed their place, which was before the new line.
    event.preventDefault()
    event.stopPropagation()
  } else if (event instanceof CompositionEvent) {
    const takeBack = () => {
      edit(field, 'deleteContentBackward', 'delete')
      entered.set(box, text)
    }
    // An input method that was left without a word has written nothing.
    const onEnd = (end: Event) => (end as CompositionEvent).data === '' && setTimeout(takeBack)
    box.addEventListener('compositionend', onEnd, { once: true })
  }
}

/**
 * For an Enter that sends. What still stands there when the person writes on was not sent. They mean another message, so
 * that begins on a line of its own. `box` holds the field, which may give way to another one meanwhile.
 */
export function startNextLine(box: HTMLElement): void {
  getSelection()?.modify('move', 'forward', 'documentboundary')
  entered.set(box, textBeforeCaret(document.activeElement))
  // What was sent has left the box by then. Should it be given back, the person sees it, and may write on.
  setTimeout(() => textBeforeCaret(document.activeElement) !== entered.get(box) && entered.delete(box))
  for (const type of ['beforeinput', 'compositionstart', 'paste'] as const) box.addEventListener(type, breakLine, true)
}
