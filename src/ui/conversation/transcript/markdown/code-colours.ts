/** A small reading of code: enough to find one's way in an answer, and small enough to run while it streams. */

export type TokenKind = 'comment' | 'string' | 'number' | 'keyword' | 'call' | 'added' | 'removed' | null

export interface CodeToken {
  readonly text: string
  readonly kind: TokenKind
}

export type CodeLine = readonly CodeToken[]

const longestColoured = 100_000

interface Notation {
  readonly tokens: RegExp
  readonly keywords: ReadonlySet<string>
}

const string = String.raw`"(?:\\.|[^"\\\n])*"?|'(?:\\.|[^'\\\n])*'?`
const template = String.raw`\x60(?:\\[^]|[^\\\x60])*\x60?`
const blockComment = String.raw`\/\*[^]*?(?:\*\/|$)`
const number = String.raw`(?<![\w$])\d[\w.]*`
const word = String.raw`[\p{L}_$@][\p{L}\d_$]*[?!]?`

function createNotation(comment: string, strings: string, keywords: string): Notation {
  return {
    tokens: new RegExp(`(?<comment>${comment})|(?<string>${strings})|(?<number>${number})|(?<word>${word})`, 'gu'),
    keywords: new Set(keywords.split(' ')),
  }
}

const braces = createNotation(
  String.raw`\/\/[^\n]*|${blockComment}`,
  `${template}|${string}`,
  'abstract as async await bool boolean break byte case catch char class const continue debugger default defer delete do double else enum export extends extern false final finally float fn for from func function get go if impl implements import in instanceof int interface internal is let long loop match mod module move mut namespace new nil null nullptr of operator override package private protected pub public readonly record ref return sealed self set short signed sizeof static string struct super switch this throw throws trait true try type typeof undefined union unsigned unsafe use using val var virtual void when where while with yield',
)
const hashes = createNotation(
  String.raw`(?<![\w$&])#[^\n]*`,
  String.raw`"""[^]*?(?:"""|$)|'''[^]*?(?:'''|$)|${string}`,
  'alias and as assert async await begin break case class continue def del do done elif else elsif end ensure esac except export exec False false fi finally for from function global if import in is lambda let local module next nil None nonlocal not null or pass raise readonly rescue return self source super then True true try unless until when while with yield',
)
const queries = createNotation(
  String.raw`--[^\n]*|${blockComment}`,
  string,
  'add all alter and as asc between by case create cross delete desc distinct drop else end exists false from full function group having if in inner insert intersect into is join key left like limit local not null offset on or order outer primary references return returning right select set table then true union unique update using values view when where with',
)
const styles = createNotation(blockComment, string, '@import @keyframes @layer @media @supports')

const notations = new Map<string, Notation>([
  ...'c cpp cs csharp dart go java javascript js json json5 jsonc jsx kotlin kt php rs rust scala swift ts tsx typescript zig'
    .split(' ')
    .map((name) => [name, braces] as const),
  ...'bash dockerfile elixir ex make perl py python r rb ruby sh shell toml yaml yml zsh'
    .split(' ')
    .map((name) => [name, hashes] as const),
  ...'lua sql'.split(' ').map((name) => [name, queries] as const),
  ...'css scss less'.split(' ').map((name) => [name, styles] as const),
])

/** The code in lines, each with its line break. Other languages stay in one colour. */
export function colourCode(code: string, language: string): CodeLine[] {
  const name = language.toLowerCase()
  const notation = code.length > longestColoured ? undefined : notations.get(name)
  if (notation) return splitLines(readTokens(code, notation))
  const lines = code.match(/[^\n]*\n|[^\n]+$/g) ?? []
  return lines.map((text) => [{ text, kind: name === 'diff' ? changeOf(text) : null }])
}

function changeOf(line: string): TokenKind {
  if (line.startsWith('+')) return 'added'
  return line.startsWith('-') ? 'removed' : null
}

function readTokens(code: string, { tokens, keywords }: Notation): CodeToken[] {
  const found: CodeToken[] = []
  let end = 0
  const add = (text: string, kind: TokenKind) => {
    if (text) found.push({ text, kind })
  }
  for (const match of code.matchAll(tokens)) {
    const [text] = match
    const kind = kindOf(match, keywords, code)
    if (!kind) continue
    add(code.slice(end, match.index), null)
    add(text, kind)
    end = match.index + text.length
  }
  add(code.slice(end), null)
  return found
}

/** Any other word right before a colon names a field, even if it is a keyword elsewhere. */
const openers = new Set(['default', 'else', 'except', 'finally', 'private', 'protected', 'public', 'try'])

function kindOf({ 0: text, index, groups }: RegExpExecArray, keywords: ReadonlySet<string>, code: string): TokenKind {
  if (groups?.comment !== undefined) return 'comment'
  if (groups?.string !== undefined) return 'string'
  if (groups?.number !== undefined) return 'number'
  const next = code[index + text.length]
  if (next === ':' && !openers.has(text)) return null
  if (keywords.has(text) || keywords.has(text.toLowerCase())) return 'keyword'
  return next === '(' ? 'call' : null
}

function splitLines(tokens: readonly CodeToken[]): CodeLine[] {
  const lines: CodeToken[][] = [[]]
  for (const { text, kind } of tokens) {
    for (const piece of text.match(/[^\n]*\n|[^\n]+$/g) ?? []) {
      lines.at(-1)!.push({ text: piece, kind })
      if (piece.endsWith('\n')) lines.push([])
    }
  }
  return lines.filter((line) => line.length > 0)
}
