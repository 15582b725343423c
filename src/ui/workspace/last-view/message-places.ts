/** Which messages are in view, and where. Nothing moves when the page takes the place of a picture with the same. */
export function messagePlaces(): string {
  const places: string[] = []
  const messages = document.querySelectorAll<HTMLElement>('#root [data-message-id]')
  // From the end: to ask for the place of one far above costs its layout.
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]!
    const { top, bottom } = message.getBoundingClientRect()
    if (bottom <= 0) break
    places.push(`${message.dataset.messageId} ${Math.round(top)}`)
  }
  return places.join()
}
