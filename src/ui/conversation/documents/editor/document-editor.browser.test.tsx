import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { DocumentEditor, type DocumentEditorHandle, type DocumentEditorProps } from './document-editor.tsx'

async function openEditor(
  markdown: string,
  more: Partial<DocumentEditorProps> = {},
): Promise<DocumentEditorHandle & { readonly leave: () => void }> {
  const ready = Promise.withResolvers<DocumentEditorHandle>()
  const { rerender } = render(
    <DocumentEditor
      markdown={markdown}
      author="Ada"
      onChange={() => {}}
      onReady={(handle) => handle && ready.resolve(handle)}
      onOpenLink={() => {}}
      {...more}
    />,
  )
  return { ...(await ready.promise), leave: () => rerender(null) }
}

const moss = { name: 'Moss', kind: 'agent' } as const
const text = 'one\n\n- two\n- three\n\nfour five'

test.each([
  ['in a line that stays', 'three', 'zero\n\none\n\n- two\n- new\n- three', '- three!'],
  [
    'in a line that was changed before it',
    'four five',
    `${text.replace('four', 'the fourth')}\n\nsix`,
    'the fourth five!',
  ],
  ['near a line that has gone', 'three', 'one\n\n- two\n\nfour five', '!four five'],
])('whoever writes %s goes on there after an agent has written', async (_, word, markdown, expected) => {
  const handle = await openEditor(text)
  await userEvent.click(page.getByText(word))
  await userEvent.keyboard('{End}')
  await handle.replay(markdown, moss)
  await userEvent.keyboard('!')
  expect(handle.write()).toContain(expected)
  expect(handle.write().replace('!', '')).toBe(markdown)
})

test('without a selection, a link is added where the caret stands', async () => {
  const handle = await openEditor('one two')
  await userEvent.click(page.getByText('one two'))
  await userEvent.keyboard('{End}')
  await userEvent.click(page.getByRole('button', { name: 'Add link' }))
  await userEvent.fill(page.getByRole('textbox', { name: 'Link address' }), 'a.example')
  await userEvent.keyboard('{Enter}')
  expect(handle.write()).toBe('one two[https://a.example](https://a.example)')
})

test('one item of a list becomes a heading, and the others stay a list', async () => {
  const handle = await openEditor('- one\n- two\n- three')
  await userEvent.click(page.getByText('two'))
  await userEvent.click(page.getByRole('button', { name: /^Text style/ }))
  await userEvent.click(page.getByRole('menuitemradio', { name: 'Heading 2' }))
  expect(handle.write()).toBe('- one\n\n## two\n\n- three')
})

test.each([
  [
    'Tab indents the selected lines of code',
    '```\none\ntwo\nthree\n```',
    '{Home}{Shift>}{ArrowDown}{ArrowDown}{/Shift}{Tab}',
    '```\n\tone\n\ttwo\nthree\n```',
  ],
  ['a heading keeps what is written after a line break', '# one', '{Shift>}{Enter}{/Shift}two', '# one two'],
  [
    'a list keeps what is written after an empty line',
    '- one\n- three',
    '{Shift>}{Enter}{Enter}{/Shift}two',
    '- one\ntwo\n- three',
  ],
  ['a checklist can be written as Markdown', 'one', '{Enter}- [[x] two{Enter}three', 'one\n\n- [x] two\n- [ ] three'],
  [
    'a numbered list goes on counting behind a text',
    '1. one\n2. three',
    '{Enter}{Enter}two',
    '1. one\n\ntwo\n\n2. three',
  ],
  [
    'a numbered list also goes on behind a text that Backspace took out of it',
    '1. one\n2. three',
    '{Enter}{Backspace}two',
    '1. one\n\ntwo\n\n2. three',
  ],
  [
    'the numbers of an inner list begin anew under a new item',
    '1. a\n    1. one\n    2. three',
    '{Enter}{Enter}two',
    '1. a\n    1. one\n2. two\n    1. three',
  ],
  [
    'inner lists keep the numbers that they were given',
    '4. one\n    1. a\n5. b\n    3. c\n    4. d',
    '!',
    '4. one!\n    1. a\n5. b\n    3. c\n    4. d',
  ],
  [
    'Shift+Tab takes the items under one along',
    '- a\n    - one\n        - two\n            - b\n    - three',
    '{Shift>}{Tab}{/Shift}',
    '- a\n- one\n    - two\n        - b\n    - three',
  ],
])('%s', async (_, markdown, keys, expected) => {
  const handle = await openEditor(markdown)
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard(`{End}${keys}`)
  expect(handle.write()).toBe(expected)
})

test('what is written after three clicks takes the place of one paragraph or line', async () => {
  const handle = await openEditor('one\n\n- two\n- three\n\n> four\n> five\n>\n> six')
  await userEvent.tripleClick(page.getByText('one'))
  await userEvent.keyboard('1')
  await userEvent.tripleClick(page.getByText('two'))
  await userEvent.keyboard('2')
  await userEvent.tripleClick(page.getByText('four'))
  await userEvent.keyboard('4')
  await userEvent.tripleClick(page.getByText('five'))
  await userEvent.keyboard('5')
  expect(handle.write()).toBe('1\n\n- 2\n- three\n\n> 4\n> 5\n>\n> six')
})

test('a new line in front of a comment can be undone, and also that it went', async () => {
  const handle = await openEditor('one {==two==}{>>#c-1<<}')
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}')
  expect(handle.write()).toBe('one \n\n{==two==}{>>#c-1<<}')
  await userEvent.keyboard('{Backspace}{Control>}z{/Control}')
  expect(handle.write()).toBe('one \n\n{==two==}{>>#c-1<<}')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(handle.write()).toBe('one {==two==}{>>#c-1<<}')
})

test('paragraphs that become code together are one code', async () => {
  const handle = await openEditor('one\n\ntwo')
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{Control>}a{/Control}')
  await userEvent.click(page.getByRole('button', { name: /^Text style/ }))
  await userEvent.click(page.getByRole('menuitemradio', { name: 'Code block' }))
  expect(handle.write()).toBe('```\none\ntwo\n```')
})

test.each([
  ['code', '```\none\n```', '<div>two</div><div>three</div>', '```\none\ntwo\nthree\n```'],
  ['text, with its emoji', 'one', '! <img alt="🎉"> two', 'one! 🎉 two'],
  ['a sentence, also the text of a list item', 'one', '<ul><li>two</li></ul>', 'onetwo'],
  ['an inner list', '- a\n    - one\n- b', 'a <b>b</b><p>three</p>', '- a\n    - one\n    - a **b**\n    - three\n- b'],
  [
    'an inner list, also a list of another kind',
    '- a\n    - one\n- b',
    '<ol><li>two</li><li>three</li></ol>',
    '- a\n    - one\n    - two\n    - three\n- b',
  ],
  [
    'text, with a quote of two paragraphs',
    'one',
    '<p></p><blockquote><p>two</p><p>three</p></blockquote>',
    'one\n\n> two\n>\n> three',
  ],
  [
    'text, with a table',
    'one',
    '<table><tr><td>two</td><td>three<br>four</td></tr><tr><td>4|5</td><td><a href="u">6</a></td></tr></table>',
    'one\n\n| two | three four |\n| --- | --- |\n| 4\\|5 | [6](u) |',
  ],
])('what other programs copy can be pasted into %s', async (_, markdown, html, expected) => {
  const handle = await openEditor(markdown)
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{End}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', html)
  clipboardData.setData('text/plain', '\ntwo\nthree')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(handle.write).toBe(expected)
})

test.each([
  ['a heading', '## one', '| a | b |\n| --- | --- |\n\n## one'],
  ['an item', '1. zero\n2. one\n3. two', '1. zero\n\n| a | b |\n| --- | --- |\n\n2. one\n3. two'],
  ['an inner item', '- zero\n    - one\n    - two', '- zero\n    - | a | b |\n| --- | --- |\n    - one\n    - two'],
])('%s stays one behind a pasted table', async (_, markdown, expected) => {
  const handle = await openEditor(markdown)
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{Home}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<table><tr><td>a</td><td>b</td></tr></table>')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(handle.write).toBe(expected)
})

test('a blank that is chosen for a comment leaves no mark in the text', async () => {
  const nothing = async () => {}
  const comments = { createThread: nothing, reply: nothing, setResolved: nothing }
  const handle = await openEditor('one two', { comments })
  await userEvent.click(page.getByText('one two'))
  const text = page.getByText('one two').element().firstChild!
  getSelection()!.setBaseAndExtent(text, 3, text, 4)
  await userEvent.click(page.getByRole('button', { name: 'Comment on selection' }))
  expect(handle.write()).toBe('one two')
})

test('a picture that is typed without a description stays', async () => {
  const handle = await openEditor('one')
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{End} ![[](a.png)')
  expect(handle.write()).toBe('one ![](a.png)')
})

test('the card of a suggestion shows what is written in it', async () => {
  await openEditor('one {++two++}{>>@Ines<<}')
  await userEvent.click(page.getByText('two').first())
  await userEvent.keyboard('{End}{ArrowLeft}x')
  await expect.element(page.getByText('Add twxo')).toBeVisible()
})

test.each(['[two](u)', '{++two++}{>>@Ines<<}', '{==two==}{>>#c-1<<}'])('%s goes with its text', async (word) => {
  const handle = await openEditor(`one ${word} six`)
  await userEvent.click(page.getByText('six'))
  const [after, before] = ['six', 'one'].map((text) => page.getByText(text, { exact: true }).element().firstChild!)
  getSelection()!.setBaseAndExtent(after!, 0, before!, 1)
  await userEvent.keyboard('{Backspace}')
  expect(handle.write()).toBe('o six')
})

test('a long document can be written in', async () => {
  const handle = await openEditor('word\n\n'.repeat(2000))
  await userEvent.click(page.getByText('word').first())
  await userEvent.keyboard('{Control>}{Home}{/Control}!')
  expect(handle.write()).toMatch(/^!word/)
})

test('Tab and a space in the text settle no suggestion', async () => {
  const suggested = 'one {++two++}{>>@Ines<<}\n\nthree {++four++}{>>@Ines<<}'
  const handle = await openEditor(suggested)
  await userEvent.click(page.getByText('three'))
  await userEvent.keyboard('{Tab} and on')
  expect(handle.write()).toBe(suggested)
})

test('Accept says what it accepts, and a double click on it leaves the next suggestion, which moves up, to be read', async () => {
  const handle = await openEditor('{++one++}{>>@Ines<<} {++two++}{>>@Ines<<} {++three++}{>>@Ines<<}')
  const accept = page.getByRole('button', { name: 'Accept suggestion' }).first()
  await expect.element(accept).toHaveAccessibleDescription('Add one')
  await userEvent.dblClick(accept, { delay: 150 })
  await expect.element(page.getByText('2 suggestions')).toBeVisible()
  expect(handle.write()).toBe('one {++two++}{>>@Ines<<} {++three++}{>>@Ines<<}')
})

test('a comment that was begun is there again with its document, until it is sent', async () => {
  const createThread = vi.fn(async () => {})
  const notes = { keptBy: {}, comments: { createThread, reply: createThread, setResolved: createThread } }
  const first = await openEditor('one', notes)
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{Control>}a{/Control}')
  await userEvent.click(page.getByRole('button', { name: 'Comment on selection' }))
  await userEvent.keyboard('Is it?{Escape}')
  const markdown = first.write()
  first.leave()

  const second = await openEditor(markdown, notes)
  const comment = page.getByRole('textbox', { name: 'Add a comment' })
  await expect.element(comment).toHaveValue('Is it?')
  await userEvent.click(page.getByText('one').first())
  await userEvent.keyboard('{Control>}a{/Control}')
  await userEvent.click(page.getByRole('button', { name: 'Comment on selection' }))
  await expect.element(comment).toHaveFocus()
  await userEvent.click(page.getByRole('button', { name: 'Comment', exact: true }))
  await expect.element(comment).not.toBeInTheDocument()
  expect(createThread).toHaveBeenCalledWith(expect.objectContaining({ quote: 'one', body: 'Is it?' }))
  second.leave()

  await openEditor(markdown, notes)
  await expect.element(comment).not.toBeInTheDocument()
})

test('the cards stay in their places when the text of a comment that is being written goes', async () => {
  const nothing = async () => {}
  const comments = { createThread: nothing, reply: nothing, setResolved: nothing }
  const handle = await openEditor('{++one++}{>>@Ines<<}\n\ntwo\n\nthree\n\nfour', { comments })
  const places = () =>
    [...document.querySelectorAll<HTMLElement>('[data-card]')].map(({ style }) => style.getPropertyValue('--card-top'))
  await userEvent.dblClick(page.getByText('four'))
  await userEvent.click(page.getByRole('button', { name: 'Comment on selection' }))
  await userEvent.keyboard('Why?')
  await expect.poll(places).toEqual([expect.stringMatching(/px/), expect.stringMatching(/[1-9]\d+px/)])
  const before = places()
  await handle.replay('{++one++}{>>@Ines<<}\n\ntwo\n\nthree', moss)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(places()).toEqual(before)
})
