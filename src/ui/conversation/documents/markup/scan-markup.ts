import { codeInLine } from './code-spans.ts'
import { putApart, putBelow, wrapPieces } from './part-blocks.ts'
import { unknownAuthor } from './suggestion-node.ts'

/*
 * Finds the marks for suggestions and comments in a text, and puts tokens in their place that Markdown leaves alone.
 * One pass over the text, however many marks are never closed.
 */

export type Construct =
  | { readonly type: 'comment'; readonly ids: readonly string[] }
  | { readonly type: 'insert' | 'delete'; readonly pair: number; readonly author: string }

interface Token {
  /** Whose end it is. */
  readonly construct: number
  readonly isOpening: boolean
  /** What stands there in case that the construct cannot be. */
  readonly source: string
}

export interface ScannedText {
  /** Has all line breaks of the source. */
  readonly text: string
  readonly tokens: readonly Token[]
  readonly constructs: readonly Construct[]
}

/** A sign that no text may have, with plus signs around it: Markdown reads it as it would have read the marks. */
export const tokenPattern = /\+\uFDD0(\d+)\uFDD0\+/g
/** Stands for a line break inside a construct, which would end a line of Markdown. It is white space, as that is. */
export const heldLineBreak = '\u2028'

/** Stands in place of a construct: the code is text until the suggestion around it is settled. */
export const suggestedCode = -1

const escaped = /\\[!-/:-@[-`{-~]/
const marks = /\{(?<opening>==|\+\+|--|~~)|(?<closing>==|\+\+|--|~~)\}|~>/
/** The fences of code may stand in one line with the marks around it. */
const markedCode =
  /(?:(?<![^\n])|(?<=\{(?:==|\+\+|--|~~)|~>))[ \t]*(?<fence>`{3,})[^`\n]*(?![^\n])[^]*?(?:\n[ \t]*\k<fence>`*[ \t]*(?:(?![^\n])|(?=(?:==|\+\+|--|~~)\}|~>))|$)/
/** What is no mark is found only to be passed over. */
const delimiters = new RegExp([escaped, markedCode, codeInLine, marks].map(({ source }) => source).join('|'), 'g')
const authorTag = /\{>>@([^<>{}\n]{1,80})<<\}/y
const idsTag = /\{>>((?:#[\w-]{1,64}[^\S\n]+)*#[\w-]{1,64}[^\S\n]*)<<\}/y

/** A mark around more marks in each other stays text: each would go through all of the text in it once more. */
const mostInside = 8

/** A deletion that begins its line. What is added right behind it replaces it. */
interface Deletion {
  readonly end: number
  readonly indent: string
  readonly isParted: boolean
  readonly pair: number
  readonly author: string
}

interface Open {
  readonly kind: string
  /** The white space in front of it, when it begins its line. */
  readonly indent: string | null
  readonly replaced: Deletion | null
  /** Where its text begins. */
  start: number
  text: string
  /** The first half of a substitution. */
  old: string | null
  /** How many marks in each other it holds. */
  inside: number
}

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index
  return pattern.exec(text)
}

export function scanMarkup(source: string): ScannedText {
  const tokens: Token[] = []
  const constructs: Construct[] = []
  if (!/(?:==|\+\+|--|~~)\}/.test(source)) return { text: source, tokens, constructs }

  const open: Open[] = [{ kind: '', indent: '', replaced: null, start: 0, text: '', old: null, inside: 0 }]
  const openOfKind = new Map<string, number>()
  let deletion: Deletion | null = null
  let place = 0
  let line = 0
  let lineEnd = source.indexOf('\n')

  const put = (construct: number, isOpening: boolean, source: string) =>
    `+\uFDD0${tokens.push({ construct, isOpening, source }) - 1}\uFDD0+`

  const add = (text: string) => void (open.at(-1)!.text += text)

  function begin(kind: string, index: number): void {
    const around = open.at(-1)!
    for (; lineEnd !== -1 && lineEnd < index; lineEnd = source.indexOf('\n', line)) line = lineEnd + 1
    const before = source.slice(Math.max(line, around.start), index)
    const outer = line < around.start ? around.indent : ''
    const replaced = kind === '++' && deletion?.end === index ? deletion : null
    const indent = replaced?.indent ?? (outer === null || before.trim() ? null : outer + before)
    open.push({ kind, indent, replaced, start: place, text: '', old: null, inside: 0 })
    openOfKind.set(kind, (openOfKind.get(kind) ?? 0) + 1)
  }

  function takeLast(isMark: boolean): Open {
    const last = open.pop()!
    const around = open.at(-1)!
    openOfKind.set(last.kind, openOfKind.get(last.kind)! - 1)
    around.inside = Math.max(around.inside, last.inside + Number(isMark))
    return last
  }

  /** One that was never closed, or can't be, is text of the one around it. */
  function makeText(): void {
    const { kind, old, text } = takeLast(false)
    add(`{${kind}${old === null ? '' : `${old}~>`}${text}`)
  }

  /** Puts the ends of a construct around each piece of a text. */
  function wrap(text: string, sign: string, tag: string, indent: string | null, construct: Construct) {
    const around = (words: string) => {
      const index = constructs.push(construct) - 1
      const content = words.replaceAll('\n', heldLineBreak)
      return put(index, true, `{${sign}`) + content + put(index, false, `${sign}}${tag}`)
    }
    const aroundCode = (code: string) =>
      construct.type === 'comment' ? code : putApart(around(put(suggestedCode, false, withoutTokens(code, tokens))))
    return wrapPieces(text, indent !== null, around, aroundCode)
  }

  /** To replace is to take away, and to add right behind that. */
  function suggest(begun: Open, tag: string, author: string): string {
    const { kind, indent, replaced, old, text } = begun
    if (old !== null) {
      const deleted = suggest({ ...begun, kind: '--', text: old, old: null }, tag, author)
      return deleted + suggest({ ...begun, kind: '++', replaced: deletion, old: null }, tag, author)
    }
    const pair = replaced?.author === author ? replaced.pair : place
    const type = kind === '++' ? 'insert' : 'delete'
    const { text: written, isParted } = wrap(text, kind, tag, indent, { type, pair, author })
    if (type === 'delete') deletion = indent === null ? null : { end: place, indent, isParted, pair, author }
    return replaced && (isParted || replaced.isParted) ? putBelow(written, replaced.indent) : written
  }

  const pattern = new RegExp(delimiters)

  function end(kind: string, index: number): void {
    while (open.at(-1)!.kind !== kind) makeText()
    const { old, text, indent, inside } = open.at(-1)!
    const [tag = '', names = ''] = matchAt(kind === '==' ? idsTag : authorTag, source, place) ?? []
    const isNone = (old ?? text) === '' || (kind === '==' && !tag) || (kind === '~~' && old === null)
    if (isNone || inside > mostInside) {
      makeText()
      place = index
      return
    }
    const ended = takeLast(true)
    place += tag.length
    pattern.lastIndex = place
    if (kind === '==') add(wrap(text, kind, tag, indent, { type: 'comment', ids: names.match(/[\w-]+/g)! }).text)
    else add(suggest(ended, tag, names.trim() || unknownAuthor))
  }

  for (let found = pattern.exec(source); found; found = pattern.exec(source)) {
    const { index, groups: { opening, closing } = {} } = found
    const last = open.at(-1)!
    const isArrow = found[0] === '~>' && last.kind === '~~' && last.old === null && index > last.start
    if (opening && source[pattern.lastIndex] === '}' && openOfKind.get(opening)) {
      // The brace is the last letter of the text, and the end follows.
      pattern.lastIndex = index + 1
    } else if (opening || isArrow || (closing && openOfKind.get(closing))) {
      add(source.slice(place, index))
      place = pattern.lastIndex
      if (opening) begin(opening, index)
      else if (closing) end(closing, index)
      else Object.assign(last, { old: last.text, text: '', start: place })
    }
  }
  while (open.length > 1) makeText()
  return { text: open[0]!.text + source.slice(place), tokens, constructs }
}

/** Puts back what stood there. */
export function withoutTokens(text: string, tokens: readonly Token[]): string {
  return text
    .replaceAll(tokenPattern, (found, index) => tokens[Number(index)]?.source ?? found)
    .replaceAll(/[\u2028\u2029]/g, '\n')
}
