import {
  $createParagraphNode,
  $generateNodesFromRawText,
  type DOMConversionMap,
  type DOMConversionOutput,
} from 'lexical'

/** Some tables only arrange a page. They hold more than words. */
const isOfWords = (table: HTMLTableElement) =>
  (table.rows[0]?.cells.length ?? 0) > 1 && !table.querySelector('table, ul, ol, pre, blockquote, h1, h2, h3, p + p')

function $convertTable(table: HTMLTableElement): DOMConversionOutput {
  const rows = Array.from(table.rows, (row) =>
    Array.from(row.cells, (cell) => cell.textContent.replaceAll(/\s+/g, ' ').trim()),
  )
  rows.splice(
    1,
    0,
    rows[0]!.map(() => '---'),
  )
  const text = rows.map((cells) => `| ${cells.join(' | ')} |`).join('\n')
  return { node: $createParagraphNode().append(...$generateNodesFromRawText(text)), after: () => [] }
}

/** A document shows its tables as Markdown writes them, and so also those that are pasted. */
export const tableImport: DOMConversionMap = {
  table: (element) =>
    isOfWords(element as HTMLTableElement)
      ? { conversion: (table) => $convertTable(table as HTMLTableElement), priority: 1 }
      : null,
}
