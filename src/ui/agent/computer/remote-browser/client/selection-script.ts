/** Reads what the focused field, else the page, or the frame in it that has the focus, has selected. */
export const selectionScript = `(() => {
  let field = document.activeElement
  const inside = () => (field?.shadowRoot ?? field?.contentDocument)?.activeElement
  while (inside()) field = inside()
  return typeof field?.selectionStart === 'number'
    ? field.value.slice(field.selectionStart, field.selectionEnd)
    : String((field?.ownerDocument ?? document).getSelection())
})()`
