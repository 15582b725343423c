import { $getRoot, $getSelection, $isRangeSelection, $isTextNode, type TextNode } from 'lexical'
import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { createDocumentSurface, type DocumentSurface } from './document-surface.ts'

const source = `First we *sail* then we [eat](https://a.example/b) and **sleep**.

- one fish {++or more++}{>>@Ines<<}
- two {--red--}{>>@Ines<<} fish

> {==quoted==}{>>#c-1<<} words
`

let open: DocumentSurface | null = null
let root: HTMLElement | null = null
afterEach(() => {
  open?.close()
  root?.remove()
})

async function suggestIn(markdown: string): Promise<DocumentSurface> {
  const surface = createDocumentSurface({ markdown, author: 'Ada {Holm}', onChange: () => {} })
  open = surface
  root = document.body.appendChild(document.createElement('div'))
  surface.attach(root)
  surface.setMode('suggesting')
  await expect.poll(() => root!.contentEditable).toBe('true')
  root.focus()
  return surface
}

/** What stands there, without the ids that every change mints anew. */
const treeOf = ({ editor }: DocumentSurface): unknown =>
  JSON.parse(JSON.stringify(editor.getEditorState()), (key, value: unknown) =>
    ['suggestionId', 'textFormat', 'textStyle', 'direction'].includes(key) ? undefined : value,
  )

function select({ editor }: DocumentSurface, anchor: [TextNode, number], focus = anchor): void {
  editor.update(
    () => {
      anchor[0].select(anchor[1], anchor[1])
      const selection = $getSelection()
      if ($isRangeSelection(selection)) selection.focus.set(focus[0].getKey(), focus[1], 'text')
    },
    { discrete: true },
  )
}

/** Numbers that look like chance, and are the same in every run. */
function chance(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (state * 48_271) % 2_147_483_647
    return state % below
  }
}

const nextFrame = () => new Promise(requestAnimationFrame)
const paste = (text: string) => {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  root!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}
const cut = () =>
  root!.dispatchEvent(new ClipboardEvent('cut', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true }))
/** Slower than the browser, as every person is. */
async function compose(text: string): Promise<void> {
  await nextFrame()
  const input = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> }
  await input.send('Input.imeSetComposition', { text: text.slice(0, 1), selectionStart: 1, selectionEnd: 1 })
  await input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await input.send('Input.insertText', { text })
  await nextFrame()
}

const edits: readonly (() => unknown)[] = [
  () => userEvent.keyboard('x'),
  () => userEvent.keyboard('y z'),
  () => userEvent.keyboard('{Backspace}'),
  () => userEvent.keyboard('{Backspace}{Backspace}{Backspace}'),
  () => userEvent.keyboard('{Delete}'),
  () => userEvent.keyboard('{Control>}{Backspace}{/Control}'),
  () => userEvent.keyboard('{Control>}{Delete}{/Control}'),
  () => userEvent.keyboard('{Enter}'),
  () => userEvent.keyboard('{Control>}b{/Control}'),
  () => paste('two\n\n lines'),
  cut,
  () => compose('かな'),
]

test.each([1, 2, 3, 4])('whatever is suggested, refusing it all gives the old text back (%i)', async (seed) => {
  const surface = await suggestIn(source)
  surface.settle(false)
  await Promise.resolve()
  const before = treeOf(surface)
  const next = chance(seed * 7919)
  const done: string[] = []
  for (let step = 0; step < 40; step++) {
    const texts = surface.editor.read(() => $getRoot().getAllTextNodes())
    const place = (): [TextNode, number] => {
      const text = texts[next(texts.length)]!
      return [text, next(surface.editor.read(() => text.getTextContentSize()) + 1)]
    }
    if (next(3) === 0) select(surface, place(), place())
    else if (next(2) === 0) select(surface, place())
    const edit = next(edits.length)
    done.push(String(edit))
    await edits[edit]!()
  }
  expect(surface.editor.read(() => $getRoot().getAllTextNodes().every($isTextNode))).toBe(true)
  expect(surface.state.getSnapshot().suggestions.length).toBeGreaterThan(0)
  surface.settle(false)
  await Promise.resolve()
  expect(treeOf(surface), done.join()).toEqual(before)
})

test('an input method writes nothing of its own where only the end of a block is selected', async () => {
  const surface = await suggestIn('one\n\ntwo')
  const before = treeOf(surface)
  const [one, two] = surface.editor.read(() => $getRoot().getAllTextNodes()) as [TextNode, TextNode]
  select(surface, [two, 0], [one, 3])
  await compose('か')
  expect(surface.state.getSnapshot().suggestions).toMatchObject([{ kind: 'insert', inserted: 'か' }])
  surface.settle(false)
  await Promise.resolve()
  expect(treeOf(surface)).toEqual(before)
})

test('letters taken away one by one are one suggestion, also when the text is read again', async () => {
  const surface = await suggestIn('First we **sail**.')
  await userEvent.keyboard(
    '{Control>}{End}{/Control}{Backspace}{Backspace}{Backspace}{Backspace}{Backspace}{Backspace}',
  )
  expect(surface.state.getSnapshot().suggestions).toMatchObject([{ kind: 'delete', deleted: ' sail.' }])
  expect(surface.text.write()).toBe('First we{-- **sail**.--}{>>@Ada Holm<<}')
})

test('a word that was typed, taken away or composed, and a settled suggestion, are one step back each', async () => {
  const surface = await suggestIn('First we sail.')
  await userEvent.keyboard('{Control>}{End}{/Control} Then eat.')
  await userEvent.keyboard('{Control>}{Home}{/Control}{Delete}{Delete}{Delete}')
  const added = 'First we sail.{++ Then eat.++}{>>@Ada Holm<<}'
  const write = () => surface.text.write()
  const both = `{--Fir--}{>>@Ada Holm<<}${added.slice(3)}`
  expect(write()).toBe(both)
  surface.settle(true, surface.state.getSnapshot().suggestions[0]!.id)
  await expect.poll(write).toBe(added.slice(3))
  surface.undo()
  await expect.poll(write).toBe(both)
  await userEvent.keyboard('{Control>}{End}{/Control}')
  await compose('かな')
  expect(write()).toContain(' Then eat.かな++}')
  surface.undo()
  await expect.poll(write).toBe(both)
  surface.undo()
  await expect.poll(write).toBe(added)
  surface.undo()
  await expect.poll(write).toBe('First we sail.')
  surface.redo()
  await expect.poll(write).toBe(added)
})
