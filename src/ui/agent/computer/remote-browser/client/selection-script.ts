/** Reads what the focused field, else the page, has selected. */
export const selectionScript = `(() => {
  let field = document.activeElement
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  return typeof field?.selectionStart === 'number'
    ? field.value.slice(field.selectionStart, field.selectionEnd)
    : String(getSelection())
})()`
