/// <reference lib="dom" />

/** Puts what belongs there into the empty page. */
export function fillWindow(style: string, markup: string): void {
  document.head.append(Object.assign(document.createElement('style'), { textContent: style }))
  document.body.innerHTML = markup
}

/** How high the window must be for all of it to be seen, as far as the screen allows. */
export function neededHeight(): number {
  const parts = [...document.body.children].map((part) => Math.max(part.scrollHeight, part.clientHeight))
  const needed = parts.reduce((sum, height) => sum + height, outerHeight - innerHeight)
  return Math.min(needed, Math.round(screen.availHeight * 0.8))
}
