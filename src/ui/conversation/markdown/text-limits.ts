/** What the renderer takes. A text beyond these limits would overflow its stack, or hold the page for seconds. */

const deepestNesting = 12
const mostMarks = 1000

const fence = /^[\s>]*(`{3,}|~{3,})/
const rule = /^ {0,3}([-*])(?:[ \t]*\1){2,}[ \t]*$/
const container = String.raw`[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))`
const deepLine = new RegExp(`^((?:${container}){${deepestNesting}}[ \\t]*(?:\\d{1,9})?)(?=>|[-+*.)][ \\t])`)
const anyDeepLine = new RegExp(deepLine.source, 'm')

/** Quotes and lists nest only so deep; what goes on nesting is text from there. */
export function limitNesting(text: string): string {
  if (!anyDeepLine.test(text)) return text
  let openFence: string | null = null
  return text
    .split('\n')
    .map((line) => {
      const mark = fence.exec(line)?.[1]
      if (openFence !== null) {
        if (mark?.startsWith(openFence)) openFence = null
        return line
      }
      if (mark) openFence = mark
      return mark || rule.test(line) ? line : line.replace(deepLine, '$1\\')
    })
    .join('\n')
}

type Step = (code: number | null) => Step | undefined

interface Effects {
  enter(type: 'data'): void
  consume(code: number | null): void
  exit(type: 'data'): void
}

interface ParserData {
  micromarkExtensions?: object[]
}

const isEndOfLine = (code: number | null) => code === null || code < -2

/** Where a paragraph or cell has had too many marks of a kind, takes the rest of the line for text. */
function createMarkLimit() {
  const counts = new WeakMap<object, number>()
  return {
    name: 'surplusMarks',
    tokenize(this: object, effects: Effects, ok: Step, nok: Step): Step {
      const takeLine: Step = (code) => {
        if (isEndOfLine(code)) {
          effects.exit('data')
          return ok(code)
        }
        effects.consume(code)
        return takeLine
      }
      return (code) => {
        const count = (counts.get(this) ?? 0) + 1
        counts.set(this, count)
        if (count <= mostMarks) return nok(code)
        effects.enter('data')
        return takeLine(code)
      }
    },
  }
}

/**
 * For each mark the parser looks through all that came before it in the paragraph, so a pasted program or table of data
 * would take it seconds. It does the same for each word that could begin an e-mail address; those are found later anyway.
 */
export function limitMarks(this: unknown): undefined {
  const data = (this as { data(): ParserData }).data()
  const text = Object.fromEntries(Array.from('*_~[]', (mark) => [mark.charCodeAt(0), createMarkLimit()]))
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { text, disable: { null: ['emailAutolink'] } }]
}

interface TableNode {
  type: string
  align?: unknown[] | null
  children?: TableNode[]
}

const mostCells = 10_000

/** Each row is filled up to the width of the head. In a table that is long and wide, that alone would take minutes. */
export function limitCells() {
  return function visit(node: TableNode): void {
    if (node.type === 'table' && (node.align?.length ?? 0) * (node.children?.length ?? 0) > mostCells) node.align = null
    for (const child of node.children ?? []) visit(child)
  }
}
