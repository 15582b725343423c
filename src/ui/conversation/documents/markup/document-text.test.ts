import { createHeadlessEditor } from '@lexical/headless'
import { $createMarkNode } from '@lexical/mark'
import {
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $isElementNode,
  $isTextNode,
  type LexicalEditor,
  type LexicalNode,
} from 'lexical'
import { expect, test } from 'vitest'
import { createDocumentText } from './document-text.ts'
import { documentNodes } from './node-set.ts'
import { $isSuggestionNode } from './suggestion-node.ts'
import { $settleSuggestions } from './suggestions.ts'

function open(markdown: string) {
  const editor = createHeadlessEditor({
    nodes: documentNodes,
    onError(error) {
      throw error
    },
  })
  const text = createDocumentText(editor)
  text.load(markdown)
  return { editor, text }
}

/** The tree without the ids that every load mints anew. */
function treeOf(editor: LexicalEditor): unknown {
  return JSON.parse(JSON.stringify(editor.getEditorState()), (key, value: unknown) =>
    key === 'suggestionId' ? undefined : value,
  )
}

function outline(node: LexicalNode): string {
  if ($isTextNode(node)) return node.hasFormat('bold') ? `*${node.getTextContent()}*` : node.getTextContent()
  if (!$isElementNode(node)) return '⏎'
  const content = node.getChildren().map(outline).join('')
  const name = $isSuggestionNode(node) ? `${node.getKind()} by ${node.getAuthor()}` : node.getType()
  return `[${name}: ${content}]`
}

const outlineOf = (editor: LexicalEditor) => editor.read(() => $getRoot().getChildren().map(outline).join(''))

/** Touches every block, so that nothing is written as it was read. */
function rewritten(markdown: string): { editor: LexicalEditor; written: string } {
  const { editor, text } = open(markdown)
  editor.update(
    () =>
      $getRoot()
        .getAllTextNodes()
        .forEach((node) => node.markDirty()),
    { discrete: true },
  )
  return { editor, written: text.write() }
}

function settled(markdown: string, isAccepted: boolean): string {
  const { editor, text } = open(markdown)
  editor.update(() => $settleSuggestions(isAccepted), { discrete: true })
  return text.write()
}

test.each<[name: string, markdown: string, outline: string]>([
  ['an insertion without an author', 'a {++b++}', '[paragraph: a [insert by Someone: b]]'],
  [
    'a substitution with bold in both halves',
    '{~~**old** x~>new **y**~~}{>>@Ann<<}',
    '[paragraph: [delete by Ann: *old* x][insert by Ann: new *y*]]',
  ],
  ['a substitution by nothing', '{~~old~>~~}', '[paragraph: [delete by Someone: old]]'],
  [
    'a break inside an insertion, and its author',
    'a {++b\n\nc++}{>>@Ann Lee<<} d',
    '[paragraph: a [insert by Ann Lee: b⏎⏎c] d]',
  ],
  [
    'a suggestion in a comment',
    '{==a {--b--}{>>@Ann<<} c==}{>>#c-1 #c-2<<}',
    '[paragraph: [mark: a [delete by Ann: b] c]]',
  ],
  ['an anchor with an impossible id', '{==a==}{>>#a.b<<}', '[paragraph: {==a==}{>>#a.b<<}]'],
  ['an author that is none', '{++a++}{>>@<b><<}', '[paragraph: [insert by Someone: a]{>>@<b><<}]'],
  ['marks in code', '`{++a++}` b\n\n```\n{++a++}\n\n# b\n```', '[paragraph: {++a++} b][code: {++a++}⏎⏎# b]'],
  [
    'tabs in code and in text, and an empty last line',
    '```\nif a:\n\tb\n\n```\n\nc\td {++e\tf++}',
    '[code: if a:⏎\tb⏎][paragraph: c\td [insert by Someone: e\tf]]',
  ],
  ['signs like those put in place of marks', 'a +\uFDD09\uFDD0+ {++b++}', '[paragraph: a +9+ [insert by Someone: b]]'],
  ['a suggestion in a link', '[a {++b++}](https://a.example)', '[paragraph: [link: a [insert by Someone: b]]]'],
  [
    'a comment on a part of a link in brackets',
    '[&#91;1{==&#93;==}{>>#c-1<<}](https://a.example)',
    '[paragraph: [link: [1[mark: ]]]]',
  ],
  [
    'lists with suggestions',
    '- [ ] a {++b++}\n- [x] c\n\n1. d',
    '[list: [listitem: a [insert by Someone: b]][listitem: c]][list: [listitem: d]]',
  ],
  ['a suggestion that ends with a brace', 'a {++b {++}{>>@Ann<<} c', '[paragraph: a [insert by Ann: b {] c]'],
  [
    'a suggestion with its own signs in code',
    'a {++`i++}` b++}{>>@Ann<<} c',
    '[paragraph: a [insert by Ann: i++} b] c]',
  ],
  ['bold between a bracket and a link', 'see [1] **b** [c](d)', '[paragraph: see [1] *b* [link: c]]'],
  [
    'a link and bold around code, behind others',
    '*a* **`b`** [c](d) [`e`](f)',
    '[paragraph: a *b* [link: c] [link: e]]',
  ],
  [
    'bold, code and links that go on in the next line',
    'a **b\nc** `d\ne` [f\ng](h)\n- i **j\nk**',
    '[paragraph: a *b*⏎*c* d e [link: f⏎g]][list: [listitem: i *j*⏎*k*]]',
  ],
  [
    'signs that are never closed',
    '2 *3\n4 _5\n\n- a *b\n- c* d',
    '[paragraph: 2 *3⏎4 _5][list: [listitem: a *b][listitem: c* d]]',
  ],
  ['an escaped bracket before a link', String.raw`\[a](b) [c](d)`, '[paragraph: [a](b) [link: c]]'],
  [
    'a backslash at the end of a line',
    'a\\\n**C:**\\\\\nb\n# c\\\\\nd\n\n> **e\\\\**\n> f',
    '[paragraph: a⏎*C:*\\⏎b][heading: c\\][paragraph: d][quote: *e\\*⏎f]',
  ],
  [
    'a border that is text in a cell of a table',
    'a \\| b\n\n| **c** \\| `d \\| e` | [f\\|](g) |\n| --- | --- |',
    '[paragraph: a | b][paragraph: | *c* \\| d \\| e | [link: f\\|] |⏎| --- | --- |]',
  ],
  ['code behind a backtick', 'a \\``b`', '[paragraph: a `b]'],
  ['pictures without a description', '![](a.png) ![](b.png)', '[paragraph: ![](a.png) ![](b.png)]'],
  ['a line of a list item that looks like another item', '- a\n  1\\. b', '[list: [listitem: a⏎  1. b]]'],
  ['a quote of two paragraphs', '> a\n>\n> b', '[quote: a⏎⏎b]'],
  ['a list in a quote, in a suggestion', '> {--a\n\\- b\n1\\. c--}', '[quote: [delete by Someone: a⏎- b⏎1. c]]'],
  ['a quote with a break in a suggestion', '> a {++b\nc++} d', '[quote: a [insert by Someone: b⏎c] d]'],
])('reads, writes and reads %s', (_, markdown, expected) => {
  expect(outlineOf(open(markdown).editor)).toBe(expected)
  const { editor, written } = rewritten(markdown)
  expect(treeOf(open(written).editor)).toEqual(treeOf(editor))
  expect(rewritten(written).written).toBe(written)
})

test.each([
  ['- a\n{++- b\n++}{>>@Ann<<}- c', '- a\n- b\n- c', '- a\n- c'],
  ['a\n\n{++## b\n\nc++}{>>@Ann<<}', 'a\n\n## b\n\nc', 'a'],
  ['1. a\n{--2. b--}{>>@Ann<<}\n3. c', '1. a\n2. c', '1. a\n2. b\n3. c'],
  ['- a\n    {--- b--}{>>@Ann<<}\n- c', '- a\n- c', '- a\n    - b\n- c'],
  ['- a\n{++- {==b==}{>>#c-1<<}\n- c++}{>>@Ann<<}\n- d', '- a\n- {==b==}{>>#c-1<<}\n- c\n- d', '- a\n- d'],
  ['- a\n  {~~- b\n  - c~>- d~~}{>>@Ann<<}\n- e', '- a\n    - d\n- e', '- a\n    - b\n    - c\n- e'],
  ['| a |\n| --- |\n{--| b |--}{>>@Ann<<}\n| c |', '| a |\n| --- |\n| c |', '| a |\n| --- |\n| b |\n| c |'],
  ['a\n{=={++b++}{>>@Ann<<}==}{>>#c-1<<}\nc', 'a\n{==b==}{>>#c-1<<}\nc', 'a\nc'],
])('lines of a block are suggested: %j', (markdown, accepted, rejected) => {
  expect([settled(markdown, true), settled(markdown, false)]).toEqual([accepted, rejected])
})

test.each([
  ['a heading', '## a', '### b'],
  ['an item', '- a', '1. b'],
  ['items', '- [ ] a\n- [x] b', '- c\n    - d\n- e'],
  ['a quote', '> a\n>\n> b', '> c'],
  ['code', '```js\ni++}\n\n- a\n```', '```\n*b*\n```'],
  ['a table', '| a |\n| --- |\n| b |', '| c |\n| --- |'],
  ['paragraphs', 'a\nb\n\nc', 'd\n\ne'],
  ['several blocks', '## a\n\nb\n\n```\nc\n```', 'd\n\n> e\n\n- f\n- g'],
])('%s can be suggested as a whole, and nothing else is touched', (_, old, next) => {
  const place = (text: string) => ['***\nx', text, '***\ny'].filter(Boolean).join('\n\n')
  for (const [mark, accepted, rejected] of [
    [`{++${next}++}{>>@Ann<<}`, next, ''],
    [`{--\n${old}\n--}`, '', old],
    [`{~~${old}~>${next}~~}{>>@Ann<<}`, next, old],
    [`{--${old}--}{++${next}++}`, next, old],
  ] as const) {
    const source = place(mark)
    expect([open(source).text.write(), settled(source, true), settled(source, false)]).toEqual(
      [source, accepted, rejected].map((text) => (text === source ? text : place(text))),
    )
    expect(settled(rewritten(source).written, true)).toBe(settled(rewritten(place(accepted)).written, true))
  }
  const commented = place(`{==\n${old}\n==}{>>#c-1<<}\n\n\`\`\`\nz\n\nz\n\`\`\``)
  expect(settled(commented, true)).toBe(commented)
  expect(outlineOf(open(commented).editor)).toContain('[code: z⏎⏎z]')
})

test('marks that begin in one block and end in another stay as they were written', () => {
  const source = '- a {==\n\nb\n- c\n==}{>>#c-1<<}d\n\n- e\n\nf {~~g\n- h\n~>\n- i~~}'
  expect(open(source).text.write()).toBe(source)
})

test('a block that goes leaves the ones beside it as they were written', () => {
  expect(settled('***\n\n- {--a--}{>>@Ann<<}\n\n*  b', true)).toBe('***\n\n*  b')
})

test('suggested code is text when something is written beside it, or a comment on it', () => {
  const { editor, text } = open('{--```\na\n```--}{>>@Ann<<}\n\n{++```\nb\n```++}{>>@Ann<<}')
  const $change = () => {
    const [start, , , , commented] = $getRoot().getAllTextNodes()
    start!.getParent()!.insertBefore($createTextNode('c'))
    commented!.replace($createMarkNode(['c-1']).append($createTextNode('b')))
  }
  editor.update($change, { discrete: true })
  const fence = '\\`\\`\\`'
  expect(text.write()).toBe(
    `c{--${fence}\na\n${fence}--}{>>@Ann<<}\n\n{++${fence}\n{==b==}{>>#c-1<<}\n${fence}++}{>>@Ann<<}`,
  )
  expect(settled(text.write(), true)).toBe('c\n\n```\nb\n```')
})

test('many suggestions in one paragraph are settled at once', () => {
  const begun = performance.now()
  expect(settled('{++a++} '.repeat(4000), true)).toBe('a '.repeat(4000))
  expect(performance.now() - begun).toBeLessThan(4000)
})

test('a suggestion is written with its author, whose name is made fit', () => {
  expect(rewritten('{++a++} {~~b~>c~~}{>>@Ann<<}').written).toBe(
    '{++a++}{>>@Someone<<} {--b--}{>>@Ann<<}{++c++}{>>@Ann<<}',
  )
})

test.each([
  ['x', ''],
  ['{++x++}{>>@Ann<<}', 'insert by Ann'],
])('text that only looks like marks stays text: %s', (start, around) => {
  const { editor, text } = open(start)
  const typed = ['{++a++}', '- b', '>', '1. c', '# d', '[ ] e', '*f* _g_ `h` ~~i~~ \\* &#35; [j](k)', '{==l==}{>>#m<<}']
  for (const each of typed) {
    editor.update(() => $getRoot().getAllTextNodes()[0]!.setTextContent(each), { discrete: true })
    expect(outlineOf(open(text.write()).editor)).toBe(`[paragraph: ${around ? `[${around}: ${each}]` : each}]`)
  }
})

test.each([
  ['*see  this*', 'i:see |bi: |i:this'],
  ['**a** b', 'b:a|bi: |:b'],
  ['cal&#108;**(x)** or **Note:**&#110;o', ':call|b:(x)|: or |b:Note:|:no'],
  ['&#97;**~~b~~** ~~*c* d~~', ':a|bs:b|: |is:c|s: d'],
  [String.raw`**a \*** ~~\~5~~`, 'b:a * |s:~5'],
])('formats are written so that they are read again: %s', (written, source) => {
  const { editor, text } = open('x')
  editor.update(
    () => {
      const nodes = Array.from(source.matchAll(/([bis]*):([^|]+)/g), ([, formats, content]) => {
        const node = $createTextNode(content)
        for (const [letter, format] of Object.entries({ b: 'bold', i: 'italic', s: 'strikethrough' } as const))
          if (formats!.includes(letter)) node.toggleFormat(format)
        return node
      })
      $getRoot()
        .clear()
        .append($createParagraphNode().append(...nodes))
    },
    { discrete: true },
  )
  expect(text.write()).toBe(written)
  expect(rewritten(written).written).toBe(written)
})

test('a changed word rewrites nothing else', () => {
  const source =
    '\n# T\nSee [1]\na_b, <b> & C:\\x 2 * 3 ~5.\n\n\n*  odd   list\n\n* loose\n\n***\nword\n\n| a |\n|---|\n\nAlso ![](https://a.example/b.png) [![c](d)](e) [f](g_(h)) ``i`j`` ~/k\n'
  const { editor, text } = open(source)
  expect(text.write()).toBe(source)
  const change = (from: string, to: string) =>
    editor.update(
      () => {
        const node = $getRoot()
          .getAllTextNodes()
          .find((each) => each.getTextContent().includes(from))!
        node.setTextContent(node.getTextContent().replace(from, to))
      },
      { discrete: true },
    )
  change('T', 'Title')
  expect(text.write()).toBe(source.replace('T\n', 'Title\n\n'))
  change('See', 'Read')
  const read = source.replace('T\nSee', 'Title\n\nRead')
  expect(text.write()).toBe(read)
  change('Also', 'Then')
  expect(text.write()).toBe(read.replace('Also', 'Then'))
})

test.each(['{~~a~>', '{++', '{==a', '{++a{--', '++}', '{>>#a ', '`a``b```', '{++```text\n', '{++- an item\n'])(
  'is not held up by many unclosed %j',
  (mark) => {
    const begun = performance.now()
    open(mark.repeat(20_000 / mark.length) + '++}--}==}~~}' + '++}'.repeat(20_000))
    expect(performance.now() - begun).toBeLessThan(2000)
  },
)
