import { useRef, useState } from 'react'
import { beforeAll, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { useFileDropOverlay } from './drop-overlay.tsx'
import { MessageComposer, type MessageComposerHandle, type MessageComposerProps } from './message-composer.tsx'
import type { ComposerDraft } from './send-rules.ts'
import type { UploadAttachment } from './uploads/attachment-uploader.ts'

const agent = (name: string): ComposerSuggestion => ({
  source: 'agent',
  name: name.toLowerCase(),
  display_name: name,
  description: `@${name.toLowerCase()}`,
  skill_model_visible: false,
  agent: { id: `agent_${name}`, name, slug: name.toLowerCase() },
})
const agents = [agent('Juniper'), agent('Kestrel'), agent('Ledger')]
const commands: ComposerSuggestion[] = ['usage', 'stop'].map((name) => ({
  source: 'native',
  name,
  display_name: name,
  description: `Does ${name}`,
  skill_model_visible: false,
}))

const loadCommands = async (_: AbortSignal, kind: string, query: string) =>
  kind === 'agents' ? agents.filter(({ name }) => name.includes(query)) : commands

beforeAll(loadLateCode, 60_000)

const field = () => page.getByRole('textbox', { name: 'Message Moss' })
const chips = () =>
  Array.from(field().element().querySelectorAll('[data-lexical-decorator]'), (chip) => chip.textContent)
const nextFrame = () => new Promise(requestAnimationFrame)
const session = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> }

/** Not through the clipboard itself, which belongs to the whole browser and so to other tests too. */
function paste(text: string) {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}

/** An owner that hands back each text only after a while, as a busy one does. */
function setUp({
  text = '',
  echoMs = 0,
  ...more
}: { text?: string; echoMs?: number } & Partial<MessageComposerProps> = {}) {
  const onSubmit = vi.fn()
  let draft: ComposerDraft = { text }
  let show: (draft: ComposerDraft) => void = () => {}
  const hand = (next: ComposerDraft) => {
    if (echoMs > 0) setTimeout(() => show(next), echoMs)
    else show(next)
  }
  function Owner() {
    const [shown, setShown] = useState(draft)
    const composer = useRef<MessageComposerHandle>(null)
    const { onDragEnter, overlay } = useFileDropOverlay(composer)
    show = setShown
    return (
      <div data-testid="pane" onDragEnter={onDragEnter} style={{ position: 'relative', width: 480, paddingTop: 400 }}>
        <MessageComposer
          ref={composer}
          agentName="Moss"
          draft={shown}
          loadCommands={loadCommands}
          onSubmit={() => onSubmit(draft.text)}
          onChange={(update) => {
            draft = update(draft)
            hand(draft)
          }}
          {...more}
        />
        {overlay}
      </div>
    )
  }
  render(<Owner />)
  return {
    onSubmit,
    draft: () => draft,
    text: () => draft.text,
    set(next: string) {
      draft = { ...draft, text: next }
      hand(draft)
    },
  }
}

test('the keyboard alone chooses whom to mention, breaks a line and sends', async () => {
  const owner = setUp({ echoMs: 60 })
  await userEvent.click(field())
  await userEvent.keyboard('Ask @')
  await expect.element(page.getByRole('option', { name: 'Juniper' })).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}')
  await expect.element(page.getByRole('option', { name: 'Ledger' })).toHaveAttribute('aria-selected', 'true')
  expect(field().element().getAttribute('aria-activedescendant')).toBe(
    page.getByRole('option', { name: 'Ledger' }).element().id,
  )
  await userEvent.keyboard('{Enter}to check')
  expect(owner.onSubmit).not.toHaveBeenCalled()
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}these, please')
  await expect.poll(() => field().element().textContent).toContain('please')
  expect(chips()).toEqual(['Ledger'])
  await userEvent.keyboard('{Enter}')
  expect(owner.onSubmit.mock.calls).toEqual([['Ask @ledger to check\nthese, please']])

  owner.set('')
  await expect.element(field()).toHaveTextContent('')
  await userEvent.keyboard('/st')
  await expect.element(page.getByRole('option')).toHaveTextContent('/stop Does stop')
  await userEvent.keyboard('{Escape}')
  expect(page.getByRole('listbox').query()).toBeNull()
  await userEvent.keyboard('{Backspace}')
  expect(page.getByRole('listbox').query()).toBeNull()
  await userEvent.keyboard('{Enter}')
  expect(owner.onSubmit).toHaveBeenLastCalledWith('/s')
})

test('an Enter that comes before the agents are found chooses the first, and sends where there is none', async () => {
  const owner = setUp()
  await userEvent.click(field())
  await userEvent.keyboard('Ask @kes{Enter}')
  await expect.poll(() => owner.text()).toBe('Ask @kestrel ')
  expect(owner.onSubmit).not.toHaveBeenCalled()
  await userEvent.keyboard('about @noon{Enter}')
  await expect.poll(() => owner.onSubmit.mock.calls).toEqual([['Ask @kestrel about @noon']])
})

test('what is written on before the agents are found stands behind the first, or behind the text', async () => {
  let search = Promise.withResolvers<void>()
  const owner = setUp({
    async loadCommands(...query) {
      await search.promise
      return loadCommands(...query)
    },
  })
  await userEvent.click(field())
  await userEvent.keyboard('@led{Enter}nox{Backspace}w ')
  expect(owner.text()).toBe('@led now ')
  // Longer than an Enter waits that nobody writes on.
  await new Promise((resolve) => setTimeout(resolve, 1100))
  search.resolve()
  await expect.poll(() => owner.text()).toBe('@ledger now ')
  expect(chips()).toEqual(['Ledger'])
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(owner.text()).toBe('@led now ')
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}')
  search = Promise.withResolvers()
  await userEvent.keyboard('@noon{Enter}or')
  search.resolve()
  await expect.poll(() => owner.text()).toBe('@ledger now @noon or')
  expect(owner.onSubmit).not.toHaveBeenCalled()
})

const searching = () => page.getByText('Loading suggestions…').query()

test.each([
  ['@led{Enter}now{Shift>}{Enter}{/Shift}then', '@led now\nthen', '@ledger now\nthen!'],
  ['@led{Enter}now{Control>}a{/Control}', '@led now', '!'],
  ['@led{Enter}now{Home}', '@led now', '! @ledger now'],
  ['@led{Enter}now{Home}So ', 'So @led now', 'So !@led now'],
  ['@led{Enter}now{Enter}then', '@led now then', '@ledger now then!'],
  ['@lde{Enter}{Backspace}{Backspace}ed', '@led', '@led!'],
])('a mention that is found late leaves the letters and the caret in their place: %s', async (keys, text, later) => {
  const search = Promise.withResolvers<void>()
  const owner = setUp({ loadCommands: (...query) => search.promise.then(() => loadCommands(...query)) })
  await userEvent.click(field())
  await userEvent.keyboard(keys)
  expect(owner.text()).toBe(text)
  search.resolve()
  await expect.poll(searching).toBeNull()
  await userEvent.keyboard('!')
  expect(owner.text()).toBe(later)
  expect(owner.onSubmit).not.toHaveBeenCalled()
})

const endless = () => new Promise<never>(() => undefined)

test.each([
  ['@led{Enter}now{Enter}', loadCommands, '@ledger now'],
  ['@led{Enter}now{Enter}', endless, '@led now'],
  ['Ask @led{Enter}{Enter}', loadCommands, 'Ask @ledger '],
  ['Ask @led{Enter}{Enter}', endless, 'Ask @led'],
])(
  'another Enter while the name is still searched sends the message with what is found: %s',
  async (keys, load, text) => {
    const owner = setUp({ loadCommands: load })
    await userEvent.click(field())
    await userEvent.keyboard(keys)
    await expect.poll(() => owner.onSubmit.mock.calls, { timeout: 3000 }).toEqual([[text]])
  },
)

test('an Enter that is held down sends nothing, and whoever leaves right after another one has sent the message', async () => {
  const search = Promise.withResolvers<void>()
  const owner = setUp({
    loadCommands: (...query) =>
      query[2].startsWith('k') ? endless() : search.promise.then(() => loadCommands(...query)),
  })
  await userEvent.click(field())
  await userEvent.keyboard('Ask @led')
  const enter = { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13, text: '\r' }
  await session.send('Input.dispatchKeyEvent', enter)
  await session.send('Input.dispatchKeyEvent', { ...enter, autoRepeat: true })
  await session.send('Input.dispatchKeyEvent', { ...enter, type: 'keyUp' })
  search.resolve()
  await expect.poll(() => owner.text()).toBe('Ask @ledger ')
  expect(owner.onSubmit).not.toHaveBeenCalled()
  await userEvent.keyboard('or @kes{Enter}{Enter}')
  await userEvent.click(page.getByTestId('pane'), { position: { x: 5, y: 5 } })
  expect(owner.onSubmit.mock.calls).toEqual([['Ask @ledger or @kes']])
})

test('an input method and a paste write behind a name whose Enter waits for the agents, not into it', async () => {
  const search = Promise.withResolvers<void>()
  const owner = setUp({ loadCommands: (...query) => search.promise.then(() => loadCommands(...query)) })
  await userEvent.click(field())
  await userEvent.keyboard('@led{Enter}')
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
  await session.send('Input.imeSetComposition', { text: '你', selectionStart: 1, selectionEnd: 1 })
  search.resolve()
  await expect.poll(searching).toBeNull()
  await session.send('Input.insertText', { text: '你好' })
  await expect.poll(() => owner.text()).toBe('@ledger 你好')
  await userEvent.keyboard(' @kes{Enter}')
  paste('now')
  await expect.poll(() => owner.text()).toBe('@ledger 你好 @kestrel now')
  expect(owner.onSubmit).not.toHaveBeenCalled()
})

test('a name before it that becomes a mention changes nothing for an Enter that waits for the agents', async () => {
  const search = { ledger: Promise.withResolvers<void>(), kes: Promise.withResolvers<void>() }
  const owner = setUp({
    async loadCommands(...query) {
      await search[query[2] as 'kes']?.promise
      return loadCommands(...query)
    },
  })
  await userEvent.click(field())
  await userEvent.keyboard('@ledger and @kes{Enter}')
  search.ledger.resolve()
  await expect.poll(chips).toEqual(['Ledger'])
  await userEvent.keyboard('now')
  search.kes.resolve()
  await expect.poll(() => owner.text()).toBe('@ledger and @kestrel now')
})

test('a double click on a suggestion chooses it, and the person writes on', async () => {
  const owner = setUp()
  await userEvent.click(field())
  await userEvent.keyboard('Ask @kes')
  await userEvent.dblClick(page.getByRole('option', { name: 'Kestrel' }), { delay: 100 })
  await userEvent.keyboard('now')
  expect(owner.text()).toBe('Ask @kestrel now')
  await userEvent.click(page.getByTestId('pane'), { position: { x: 5, y: 5 } })
  await expect.element(field()).not.toHaveFocus()
})

test('a search that does not end holds no message back', async () => {
  const owner = setUp({ loadCommands: () => new Promise(() => undefined) })
  await userEvent.click(field())
  await userEvent.keyboard('Over @noon{Enter}')
  expect(owner.onSubmit).not.toHaveBeenCalled()
  await expect.poll(() => owner.onSubmit.mock.calls, { timeout: 3000 }).toEqual([['Over @noon']])
  // Nor does it wait again.
  await userEvent.keyboard('{Enter}')
  expect(owner.onSubmit).toHaveBeenCalledTimes(2)
})

test('late echoes of older texts leave what is typed since alone', async () => {
  const owner = setUp({ echoMs: 120 })
  await userEvent.click(field())
  const words = 'the quick brown fox jumps over the lazy dog and home again'
  for (const word of words.split(/(?= )/)) await userEvent.keyboard(word)
  expect(owner.text()).toBe(words)
  await new Promise((resolve) => setTimeout(resolve, 200))
  await expect.element(field()).toHaveTextContent(words)
  await userEvent.keyboard('!')
  expect(owner.text()).toBe(`${words}!`)
})

test('a mention becomes a chip when its writer has left it, and undo gives the text back', async () => {
  const owner = setUp({ text: 'For @kestrel now' })
  await expect.poll(() => chips()).toEqual(['Kestrel'])
  await userEvent.click(field())
  await userEvent.keyboard('{End} @ledger')
  await userEvent.keyboard('{Escape}')
  expect(chips()).toEqual(['Kestrel'])
  await userEvent.keyboard('{ArrowLeft>8/}')
  await expect.poll(() => chips()).toEqual(['Kestrel', 'Ledger'])
  await userEvent.keyboard('{End}, and @juniper ')
  await expect.poll(() => chips()).toEqual(['Kestrel', 'Ledger', 'Juniper'])
  expect(owner.text()).toBe('For @kestrel now @ledger, and @juniper ')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(owner.text()).not.toContain('@juniper ')
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}')
  expect(owner.text()).toBe('For @kestrel now @ledger, and @juniper ')
})

test('keys delete a chip although a blank always parts it from the words', async () => {
  const owner = setUp({ text: 'a @ledger b' })
  await expect.poll(() => chips()).toEqual(['Ledger'])
  await userEvent.click(field())
  await userEvent.keyboard('{End}{ArrowLeft}{Backspace}')
  expect(owner.text()).toBe('a @ledger b')
  await userEvent.keyboard('{Backspace}')
  expect(chips()).toEqual([])
  expect(owner.text().replace(/ +/g, ' ')).toBe('a b')
})

test('pasted paragraphs stay as they are, with their mentions', async () => {
  const pasted = 'First line\n\n\tSecond, for @ledger\nand @kestrel'
  const owner = setUp({ text: '@ledger @kestrel ' })
  await expect.poll(() => chips()).toHaveLength(2)
  await userEvent.click(field())
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  paste(pasted)
  await expect.poll(() => chips()).toEqual(['Ledger', 'Kestrel'])
  expect(owner.text()).toBe(pasted)
  await userEvent.keyboard('too')
  expect(owner.text()).toBe(`${pasted} too`)
})

test('copied cells are pasted as their text, not as the picture that comes with them', async () => {
  const owner = setUp()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'May\t326')
  clipboardData.setData('text/html', '<table><tr><td>May</td><td>326</td></tr></table>')
  clipboardData.items.add(new File(['cells'], 'image.png', { type: 'image/png' }))
  await userEvent.click(field())
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => owner.text()).toBe('May\t326')
  expect(owner.draft().attachments).toBeUndefined()
})

test('several lines that arrive at once all stay', async () => {
  const owner = setUp({ text: 'One' })
  await userEvent.click(field())
  await userEvent.keyboard('{End}')
  await session.send('Input.insertText', { text: ', two\nthree\nfour' })
  await expect.poll(() => owner.text()).toBe('One, two\nthree\nfour')
})

test('an input method composes beside a chip, and its Enter sends nothing', async () => {
  const owner = setUp({ text: '@ledger' })
  await userEvent.click(field())
  await expect.poll(() => chips()).toEqual(['Ledger'])
  await userEvent.keyboard('{End}')
  for (const text of ['n', 'ni', '你', '你好']) {
    await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await nextFrame()
  }
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
  await session.send('Input.insertText', { text: '你好' })
  await nextFrame()
  expect(owner.onSubmit).not.toHaveBeenCalled()
  expect(owner.text()).toBe('@ledger 你好')
  await userEvent.keyboard('{Enter}')
  expect(owner.onSubmit.mock.calls).toEqual([['@ledger 你好']])
})

/** As an input method writes it: with the word under way, and then at once. */
async function compose(...steps: string[]) {
  for (const text of steps) {
    await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await nextFrame()
  }
  await session.send('Input.insertText', { text: steps.at(-1)! })
  await nextFrame()
}

test('a mention may follow a word without a blank where no blanks part words, and gets one', async () => {
  const browser = { ...commands[0]!, source: 'browser', name: 'my-browser', description: '' }
  const owner = setUp({
    loadCommands: async (...query) => (query[2] === 'my' ? [browser] : loadCommands(...query)),
  })
  await userEvent.click(field())
  await compose('q', 'qing', '请')
  await userEvent.keyboard('@kes')
  await expect.element(page.getByRole('option', { name: 'Kestrel' })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await compose('检查')
  await expect.poll(() => owner.text()).toBe('请 @kestrel 检查')
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}@led')
  await userEvent.click(page.getByRole('option', { name: 'Ledger' }))
  await expect.poll(() => owner.text()).toBe('请 @kestrel @ledger 检查')
  expect(chips()).toEqual(['Kestrel', 'Ledger'])
  await userEvent.keyboard('{End}@my')
  await userEvent.click(page.getByRole('option', { name: '@my-browser' }))
  await expect.poll(() => owner.text()).toBe('请 @kestrel @ledger 检查 @my-browser ')
})

test.each([
  ['the editor', loadCommands],
  ['a plain field', undefined],
])('in %s, what follows an Enter that sent nothing begins on a line of its own', async (_, load) => {
  const owner = setUp({ actionDisabled: 'Wait', loadCommands: load })
  await userEvent.click(field())
  await userEvent.keyboard('one{Enter}{Enter}two')
  await expect.poll(() => owner.text()).toBe('one\ntwo')
  await userEvent.keyboard('{Enter}{Backspace}x{Enter}')
  await compose('n', 'ni', '你')
  await expect.poll(() => owner.text()).toBe('one\ntwx\n你')
  expect(owner.onSubmit).not.toHaveBeenCalled()
})

test.each([
  ['{Enter}', loadCommands],
  ['{Enter}{Enter}', undefined],
])('a message that is given back after %s goes on in its line', async (keys, load) => {
  const owner = setUp({ loadCommands: load, onSubmit: () => owner.set('') })
  await userEvent.click(field())
  await userEvent.keyboard(`one${keys}`)
  await expect.poll(() => owner.text()).toBe('')
  await nextFrame()
  owner.set('one')
  await nextFrame()
  await userEvent.keyboard('{End}, please')
  await expect.poll(() => owner.text()).toBe('one, please')
})

test('a double click on Send does not stop the agent that has begun to answer', async () => {
  const onStop = vi.fn()
  function Conversation() {
    const [isAnswering, setIsAnswering] = useState(false)
    return (
      <MessageComposer
        agentName="Moss"
        draft={{ text: 'Hello' }}
        onChange={() => {}}
        onSubmit={() => setIsAnswering(true)}
        onStop={isAnswering ? onStop : undefined}
      />
    )
  }
  render(<Conversation />)
  await page.getByRole('button', { name: 'Send message' }).dblClick()
  const stop = page.getByRole('button', { name: 'Stop' })
  await expect.element(stop).toBeVisible()
  expect(onStop).not.toHaveBeenCalled()
  await stop.click()
  expect(onStop).toHaveBeenCalledTimes(1)
})

test('a held message is frozen, and Enter sends it again', async () => {
  const onSubmit = vi.fn()
  const composer = (operation: boolean) => (
    <MessageComposer
      agentName="Moss"
      draft={{ text: 'Hello', operation }}
      loadCommands={loadCommands}
      onChange={() => {}}
      onSubmit={onSubmit}
    />
  )
  const { rerender } = render(composer(false))
  await userEvent.click(field())
  rerender(composer(true))
  await expect.element(field()).toHaveAttribute('contenteditable', 'false')
  await expect.element(field()).toHaveFocus()
  await userEvent.keyboard('!{Enter}')
  expect(onSubmit).toHaveBeenCalledTimes(1)
  await expect.element(field()).toHaveTextContent('Hello')
  await expect.element(page.getByRole('button', { name: 'Retry message' })).toBeEnabled()
})

test('long words break, and each line follows its own direction', async () => {
  setUp({ text: `${'unbroken'.repeat(40)}\nשלום לכולם` })
  const element = field().element()
  expect(element.scrollWidth).toBeLessThanOrEqual(element.clientWidth)
  const range = document.createRange()
  range.selectNodeContents(element.querySelector('p')!.lastChild!)
  expect(range.getBoundingClientRect().left).toBeGreaterThan(element.getBoundingClientRect().left + 200)
})

test('a dropped file uploads, can be tried again, and holds the message back until then', async () => {
  const uploads: {
    session: unknown
    onProgress: (bytes: number) => void
    end: PromiseWithResolvers<{ id: string; status: string }>
  }[] = []
  const upload: UploadAttachment = (_, { session, onProgress }) => {
    const end = Promise.withResolvers<{ id: string; status: string }>()
    uploads.push({ session, onProgress: onProgress!, end })
    return end.promise
  }
  const owner = setUp({ text: 'See the fares', upload })
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['1234567890'], 'fares.csv', { type: 'text/csv' }))
  const drag = (type: string) => new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer })
  page.getByTestId('pane').element().dispatchEvent(drag('dragenter'))
  const overlay = page.getByText('Drop files to attach')
  await expect.element(overlay).toBeVisible()
  overlay.element().dispatchEvent(drag('drop'))

  const bar = page.getByRole('progressbar', { name: 'Uploading fares.csv' })
  await expect.element(bar).toHaveAttribute('aria-valuenow', '0')
  uploads[0]!.onProgress(5)
  await expect.element(bar).toHaveAttribute('aria-valuenow', '50')
  await userEvent.click(field())
  await userEvent.keyboard('{Enter}')
  expect(owner.onSubmit).not.toHaveBeenCalled()

  uploads[0]!.end.reject(new Error('no line'))
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('fares.csv didn’t upload. Check your connection and retry.')
  // Remove comes to the same place.
  await userEvent.dblClick(page.getByRole('button', { name: 'Retry fares.csv' }))
  expect(uploads[1]!.session).toBe(uploads[0]!.session)
  uploads[1]!.end.reject(new DOMException('', 'NotReadableError'))
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('fares.csv didn’t upload. It was changed or moved. Remove it here and add it again.')
  await userEvent.click(page.getByRole('button', { name: 'Retry fares.csv' }))
  uploads[2]!.end.resolve({ id: 'stored', status: 'ready' })
  await expect.element(bar).not.toBeInTheDocument()
  expect(owner.draft().attachments).toMatchObject([{ status: 'ready', attachmentId: 'stored' }])
  await userEvent.click(page.getByRole('button', { name: 'Send message' }))
  expect(owner.onSubmit.mock.calls).toEqual([['See the fares']])

  await userEvent.click(page.getByRole('button', { name: 'Remove fares.csv' }))
  expect(owner.draft().attachments).toEqual([])
  await expect.element(field()).toHaveFocus()
})
