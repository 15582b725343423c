/** Copies text of any length. Called from a click, it needs no permission. Answers whether it worked. */
export function copyText(text: string): boolean {
  let isCopied = false
  const allow = (event: Event) => event.preventDefault()
  const copy = (event: ClipboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData?.setData('text/plain', text)
    isCopied = event.clipboardData !== null
  }
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  // Without a selection, the command only runs when somebody has said beforehand that there is something to copy.
  window.addEventListener('beforecopy', allow, options)
  window.addEventListener('copy', copy, options)
  try {
    return document.execCommand('copy') && isCopied
  } finally {
    listening.abort()
  }
}
