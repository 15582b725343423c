/** The Escape that ends a composition is the input method's: nothing closes, and nothing that was typed is taken back. */
export function keepEscapeOfCompositions(): void {
  addEventListener('keydown', (event) => event.isComposing && event.key === 'Escape' && event.stopPropagation(), true)
}
