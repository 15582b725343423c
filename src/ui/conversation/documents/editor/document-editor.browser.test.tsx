import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { DocumentEditor, type DocumentEditorHandle } from './document-editor.tsx'

async function openEditor(markdown: string): Promise<DocumentEditorHandle> {
  const ready = Promise.withResolvers<DocumentEditorHandle>()
  render(
    <DocumentEditor
      markdown={markdown}
      author="Ada"
      onChange={() => {}}
      onReady={(handle) => handle && ready.resolve(handle)}
      onOpenLink={() => {}}
    />,
  )
  return ready.promise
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

test('a double click on Accept leaves the next suggestion, which moves up, to be read', async () => {
  const handle = await openEditor('{++one++}{>>@Ines<<} {++two++}{>>@Ines<<} {++three++}{>>@Ines<<}')
  await userEvent.dblClick(page.getByRole('button', { name: 'Accept suggestion' }).first(), { delay: 150 })
  await expect.element(page.getByText('2 suggestions')).toBeVisible()
  expect(handle.write()).toBe('one {++two++}{>>@Ines<<} {++three++}{>>@Ines<<}')
})
