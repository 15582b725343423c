/** Some tables only arrange a page. They hold more than words. */
const isOfWords = (table: HTMLTableElement) =>
  (table.rows[0]?.cells.length ?? 0) > 1 && !table.querySelector('table, ul, ol, pre, blockquote, h1, h2, h3, p + p')

/** A document shows its tables as Markdown writes them. */
function linesOf(table: HTMLTableElement): HTMLElement {
  for (const lineEnd of table.querySelectorAll('br, div')) lineEnd.after(' ')
  const rows = Array.from(table.rows, (row) =>
    Array.from(row.cells, (cell) => cell.textContent.replaceAll(/\s+/g, ' ').trim()),
  )
  const lines = document.createElement('p')
  for (const cells of [rows[0]!, rows[0]!.map(() => '---'), ...rows.slice(1)])
    lines.append(`| ${cells.join(' | ')} |`, document.createElement('br'))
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
