/** Some tables only arrange a page. They hold more than words. */
const isOfWords = (table: HTMLTableElement) =>
  (table.rows[0]?.cells.length ?? 0) > 1 && !table.querySelector('table, ul, ol, pre, blockquote, h1, h2, h3, p + p')

/** A document shows its tables as Markdown writes them. */
function linesOf(table: HTMLTableElement): HTMLElement {
  for (const lineEnd of table.querySelectorAll('br')) lineEnd.replaceWith(' ')
  for (const block of table.querySelectorAll('p, div')) block.replaceWith(...block.childNodes, ' ')
  const texts = document.createTreeWalker(table, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    text.data = text.data.replaceAll(/\s+/g, ' ').replaceAll('|', String.raw`\|`)
  }
  const lines = document.createElement('p')
  for (const [index, { cells }] of Array.from(table.rows).entries()) {
    for (const cell of cells) lines.append('| ', ...cell.childNodes, ' ')
    lines.append('|', document.createElement('br'))
    if (index === 0) lines.append(`|${' --- |'.repeat(cells.length)}`, document.createElement('br'))
  }
  return lines
}

/** Makes text of what the toolkit would drop: tables, and the emoji that many pages write as pictures. */
export function tidyHtml(html: string): string {
  const { documentElement } = new DOMParser().parseFromString(html, 'text/html')
  for (const table of documentElement.querySelectorAll('table')) if (isOfWords(table)) table.replaceWith(linesOf(table))
  // Also the other pictures go, as the blanks on both sides would go with them.
  for (const picture of documentElement.querySelectorAll('img'))
    picture.replaceWith(/^\p{RGI_Emoji}$/v.test(picture.alt) ? picture.alt : '')
  documentElement.normalize()
  return documentElement.outerHTML
}
