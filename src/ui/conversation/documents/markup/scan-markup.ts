import { codeBlock, codeInLine } from './code-spans.ts'
import { unknownAuthor } from './suggestion-node.ts'

/*
 * Finds the marks for suggestions and comments in a text, and puts tokens in their place that Markdown leaves alone.
 * One pass over the text, however many marks are never closed.
 */

export type Construct =
  | { readonly type: 'comment'; readonly ids: readonly string[] }
  | { readonly type: 'insert' | 'delete'; readonly pair: number; readonly author: string }

/** One end of a construct. */
interface Token {
  readonly construct: number
  readonly isOpening: boolean
  /** What stood there, for the case that the construct cannot be. */
  readonly source: string
}

export interface ScannedText {
  readonly text: string
  readonly tokens: readonly Token[]
  readonly constructs: readonly Construct[]
}

/** A sign that no text may have, with plus signs around it: Markdown reads it as it would have read the marks. */
export const tokenPattern = /\+\uFDD0(\d+)\uFDD0\+/g
/** Stands for a line break inside a construct, which would end a line of Markdown. It is white space, as that is. */
export const heldLineBreak = '\u2028'

const escaped = /\\[!-/:-@[-`{-~]/
const marks = /\{(?<opening>==|\+\+|--|~~)|(?<closing>==|\+\+|--|~~)\}|~>/
/** What is no mark is found only to be passed over. */
const delimiters = new RegExp([escaped, codeBlock, codeInLine, marks].map(({ source }) => source).join('|'), 'g')
const authorTag = /\{>>@([^<>{}\n]{1,80})<<\}/y
const idsTag = /\{>>((?:#[\w-]{1,64}\s+)*#[\w-]{1,64}\s*)<<\}/y

interface Open {
  readonly kind: string
  readonly start: number
  readonly end: number
  /** Where the new text of a substitution begins. */
  arrow: number | null
}

interface Edit {
  readonly start: number
  readonly end: number
  readonly text: string
}

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index
  return pattern.exec(text)
}

export function scanMarkup(source: string): ScannedText {
  const tokens: Token[] = []
  const constructs: Construct[] = []
  if (!/(?:==|\+\+|--|~~)\}/.test(source)) return { text: source, tokens, constructs }

  const edits: Edit[] = []
  const held: [start: number, end: number][] = []
  const open: Open[] = []
  const openOfKind = new Map<string, number>()
  const put = (start: number, end: number, ...ends: readonly Omit<Token, 'source'>[]) => {
    const text = ends.map((token, index) => {
      tokens.push({ ...token, source: index === 0 ? source.slice(start, end) : '' })
      return `+\uFDD0${tokens.length - 1}\uFDD0+`
    })
    edits.push({ start, end, text: text.join('') })
  }
  const drop = () => {
    const last = open.pop()!
    openOfKind.set(last.kind, openOfKind.get(last.kind)! - 1)
    return last
  }

  const pattern = new RegExp(delimiters)
  for (let found = pattern.exec(source); found; found = pattern.exec(source)) {
    const { index, groups: { opening, closing } = {} } = found
    if (opening && source[pattern.lastIndex] === '}' && openOfKind.get(opening)) {
      // The brace is the last letter of the text, and the end follows.
      pattern.lastIndex = index + 1
    } else if (opening) {
      open.push({ kind: opening, start: index, end: pattern.lastIndex, arrow: null })
      openOfKind.set(opening, (openOfKind.get(opening) ?? 0) + 1)
    } else if (found[0] === '~>') {
      const last = open.at(-1)
      if (last?.kind === '~~' && last.arrow === null && index > last.end) last.arrow = index
    } else if (closing && openOfKind.get(closing)) {
      let begun = drop()
      while (begun.kind !== closing) begun = drop()
      const isEmpty = index === begun.end
      const tag = matchAt(closing === '==' ? idsTag : authorTag, source, pattern.lastIndex)
      if (isEmpty || (closing === '==' && !tag) || (closing === '~~' && begun.arrow === null)) continue
      const end = pattern.lastIndex + (tag?.[0].length ?? 0)
      const author = tag?.[1]!.trim() || unknownAuthor
      const first = constructs.length
      if (closing === '==') constructs.push({ type: 'comment', ids: tag![1]!.match(/[\w-]+/g)! })
      else if (closing !== '~~') constructs.push({ type: closing === '++' ? 'insert' : 'delete', pair: first, author })
      else constructs.push({ type: 'delete', pair: first, author }, { type: 'insert', pair: first, author })
      put(begun.start, begun.end, { construct: first, isOpening: true })
      if (closing === '~~') {
        const arrow = begun.arrow!
        put(arrow, arrow + 2, { construct: first, isOpening: false }, { construct: first + 1, isOpening: true })
        put(index, end, { construct: first + 1, isOpening: false })
      } else put(index, end, { construct: first, isOpening: false })
      held.push([begun.start, end])
      pattern.lastIndex = end
    }
  }

  edits.sort((a, b) => a.start - b.start)
  held.sort((a, b) => a[0] - b[0])
  const pieces: string[] = []
  let heldUntil = 0
  let nextHeld = 0
  // A piece between two edits lies either inside a construct or outside of all.
  const add = (start: number, end: number) => {
    while (nextHeld < held.length && held[nextHeld]![0] < start) heldUntil = Math.max(heldUntil, held[nextHeld++]![1])
    const piece = source.slice(start, end)
    pieces.push(start < heldUntil ? piece.replaceAll('\n', heldLineBreak) : piece)
  }
  let place = 0
  for (const { start, end, text } of edits) {
    add(place, start)
    pieces.push(text)
    place = end
  }
  add(place, source.length)
  return { text: pieces.join(''), tokens, constructs }
}

/** Puts back what stood there. */
export function withoutTokens(text: string, tokens: readonly Token[]): string {
  return text
    .replaceAll(tokenPattern, (found, index) => tokens[Number(index)]?.source ?? found)
    .replaceAll(heldLineBreak, '\n')
}
