/// <reference lib="dom" />

/** Needs no permission of the page, only a gesture. */
export function copyText(text: string): boolean {
  const setText = (event: ClipboardEvent) => {
    event.stopImmediatePropagation()
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
  }
  addEventListener('copy', setText, { capture: true })
  try {
    return document.execCommand('copy')
  } finally {
    removeEventListener('copy', setText, { capture: true })
  }
}
