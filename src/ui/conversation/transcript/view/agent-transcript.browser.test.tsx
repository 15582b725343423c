import { useState, useSyncExternalStore } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { createConversationClient } from '#ui/state/conversation/client.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { createSteadyView } from '../model/steady-view.ts'
import { AgentTranscript, type AgentTranscriptProps } from './agent-transcript.tsx'

type Messages = readonly PresentedMessage[]

const words = 'The new fare picker loads the whole season before it shows a price, so phones wait. '

/** Questions and answers of very different heights. */
const history = (from: number, to: number): Messages =>
  Array.from({ length: to - from }, (_, offset) => {
    const index = from + offset
    const isQuestion = index % 2 === 0
    return {
      id: `m${index}`,
      role: isQuestion ? 'user' : 'assistant',
      text: isQuestion ? `Question ${index}` : `${index}: ${words.repeat(1 + ((index * 7) % 9))}`,
      created_at: new Date(Date.UTC(2026, 5, 1) + index * 60_000).toISOString(),
    }
  })

const frames = async (count: number) => {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
}

/** A host like the real one: each render makes new elements and closures. */
const Host = (props: Partial<AgentTranscriptProps>) => (
  <div style={{ height: 700, display: 'flex' }}>
    <AgentTranscript
      messages={[]}
      viewer={{ id: 'ada', name: 'Ada' }}
      agent={{ name: 'Juniper', avatar: <i className="size-7" /> }}
      onOpenLink={() => undefined}
      deferOffscreenHistory
      composer={<div style={{ height: 80 }}>Composer</div>}
      {...props}
    />
  </div>
)

function show(messages: Messages, more: Partial<AgentTranscriptProps> = {}) {
  const { container, rerender } = render(<Host messages={messages} {...more} />)
  const view = container.querySelector<HTMLElement>('[role=region]')!
  return {
    view,
    update: (next: Messages, changes: Partial<AgentTranscriptProps> = {}) =>
      rerender(<Host messages={next} {...more} {...changes} />),
    spoken: () => [...container.querySelectorAll('[role=status].sr-only')].at(-1)?.textContent,
    /** The end of a conversation is there before the rest. */
    rowCount: () => view.querySelectorAll('[data-message-id]').length,
    distance: () => view.scrollHeight - view.clientHeight - view.scrollTop,
    topOf: (id: string) => view.querySelector(`[data-message-id=${id}]`)!.getBoundingClientRect().top,
  }
}

test('a piece of streamed text renders one row among hundreds, an idle poll none', async () => {
  const renderMessageNotice = vi.fn((_message: PresentedMessage) => null)
  const past = history(0, 300)
  const reply = (text: string): PresentedMessage => ({ id: 'reply', role: 'assistant', text, streaming: true })
  const queued: PresentedMessage = { id: 'optimistic:next', role: 'user', text: 'And then?', delivery: 'waiting' }
  const { rowCount, update } = show([...past, reply('So')], { renderMessageNotice, active: true })
  await expect.poll(rowCount).toBe(301)
  await frames(2)

  const rendered = (messages: Messages) => {
    renderMessageNotice.mockClear()
    update(messages)
    return renderMessageNotice.mock.calls.map(([{ id }]) => id)
  }
  expect(rendered([...past, reply('So it')])).toEqual(['reply'])
  expect(rendered([...past, reply('So it'), queued])).toEqual(['optimistic:next'])
  expect(rendered([...past, reply('So it is'), queued])).toEqual(['reply'])
  expect(rendered([...past, reply('So it is'), { ...queued }])).toEqual([])
})

test('a streaming text grows without a render of the transcript around it', async () => {
  const ids = { conversation_id: 'main', run_id: 'run' }
  const client = createConversationClient({ ...ids, messages: history(0, 4), can_send: true, has_active_run: true })
  const onRender = vi.fn()
  const Live = () => {
    const [readView] = useState(() => createSteadyView(client.getSnapshot))
    onRender()
    return <Host messages={useSyncExternalStore(client.subscribe, readView).messages} live={client} />
  }
  const { container } = render(<Live />)
  const lastText = () => [...container.querySelectorAll('[data-message-id]')].at(-1)?.textContent
  const say = (seq: number, delta_text: string) => client.event({ type: 'delta', ...ids, seq, delta_text })
  say(1, 'One')
  await expect.poll(lastText).toContain('One')
  onRender.mockClear()
  say(2, ' and **two**')
  await expect.poll(lastText).toContain('One and two')
  expect(onRender).not.toHaveBeenCalled()

  const message = { id: 'reply', role: 'assistant', run_id: 'run', text: 'One, two and three' } as const
  client.event({ type: 'message', conversation_id: 'main', message })
  client.event({ type: 'run', ...ids, status: 'completed' })
  await expect.poll(lastText).toContain('One, two and three')
})

test('those who listen hear the question or the beginning of an answer, nothing when there is none, and that a message waits', () => {
  const past = history(0, 2)
  const { update, spoken } = show(past)
  const sent: PresentedMessage = { id: 'optimistic:a', role: 'user', text: 'And now?' }
  const answer = (text: string, ...parts: NonNullable<PresentedMessage['parts']>): PresentedMessage => ({
    id: text,
    role: 'assistant',
    text,
    parts: [{ id: 'text', type: 'text', text }, ...parts],
  })
  const hear = (messages: Messages) => {
    update([...past, sent], { active: true })
    update([...past, sent, ...messages.map((message) => ({ ...message, streaming: true }))], { active: true })
    expect(spoken()).toBe('')
    update(messages.length > 0 ? [...past, sent, ...messages] : past, { active: false })
    return spoken()
  }
  expect(hear([])).toBe('')
  expect(hear([answer('## Done\n- The **fix** is in [`main`](https://a.example)')])).toBe(
    'Juniper: Done The fix is in main',
  )
  expect(hear([answer(words.repeat(9))])).toMatch(/^Juniper: The new fare .{150,200}…$/)
  const question = { type: 'interaction', kind: 'choice', schema_version: 1, request_id: 'r', id: 'r' } as const
  expect(hear([answer('It is ready.', { ...question, summary: 'When should it go out?' })])).toBe(
    'Juniper asks: When should it go out?',
  )
  update([...past, sent], { active: true })
  update([...past, sent], { active: false })
  update([...past, sent, answer('Late')], { active: false })
  expect(spoken()).toBe('Juniper: Late')
  update([...past, { ...sent, delivery: 'waiting' }], { active: false })
  expect(spoken()).toBe('Waiting to send')
  update(past, { active: false })
  expect(spoken()).toBe('')
})

test.each([0, 40, 70, 100, 300])(
  'an older page leaves the row being read in its place, %i px below the top',
  async (scrollTop) => {
    const onLoadOlder = vi.fn()
    const { view, update, rowCount, topOf } = show(history(1000, 1040), { hasOlderMessages: true, onLoadOlder })
    await expect.poll(rowCount).toBe(40)
    await frames(3)
    view.scrollTop = scrollTop + 200
    await frames(3)
    view.dispatchEvent(new WheelEvent('wheel', { deltaY: -200 }))
    view.scrollTop = scrollTop
    await expect.poll(() => onLoadOlder).toHaveBeenCalled()
    await frames(3)
    const read = [...view.querySelectorAll('[data-message-id]')]
      .find((row) => row.getBoundingClientRect().top > 100)!
      .getAttribute('data-message-id')!
    const before = topOf(read)
    let worst = 0
    for (const from of [960, 920]) {
      update(history(from, 1040))
      for (let frame = 0; frame < 8; frame++) {
        worst = Math.max(worst, Math.abs(topOf(read) - before))
        await frames(1)
      }
    }
    expect(worst).toBeLessThanOrEqual(2)
  },
)

test.each([0, 100])(
  'a reader who goes up at once keeps their place when the rest comes, %i px below the top',
  async (scrollTop) => {
    const { view, rowCount, topOf } = show(history(0, 80))
    const first = view.querySelector('[data-message-id]')!.getAttribute('data-message-id')!
    expect(topOf(first)).toBeLessThan(view.getBoundingClientRect().top)
    view.dispatchEvent(new WheelEvent('wheel', { deltaY: -2000 }))
    view.scrollTop = scrollTop
    const before = topOf(first)
    await expect.poll(rowCount).toBe(80)
    await frames(5)
    expect(Math.abs(topOf(first) - before)).toBeLessThanOrEqual(2)
  },
)

test('a conversation opens at its end and follows it, until the reader goes up', async () => {
  const { view, update, rowCount, distance } = show([], { loading: true })
  const past = history(0, 100)
  update(past, { loading: false })
  expect(distance()).toBeLessThanOrEqual(1)
  await expect.poll(rowCount).toBe(100)
  await frames(3)
  expect(distance()).toBeLessThanOrEqual(1)

  const reply = (count: number): PresentedMessage => ({ id: 'reply', role: 'assistant', text: words.repeat(count) })
  update([...past, reply(3)])
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)

  view.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  view.scrollTop -= 100
  await frames(3)
  const place = view.scrollTop
  update([...past, reply(30)])
  await frames(8)
  expect(Math.abs(view.scrollTop - place)).toBeLessThanOrEqual(2)

  view.scrollTop = view.scrollHeight
  await frames(3)
  update([...past, reply(40)])
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
})

test('a wheel that moves nothing does not end the following', async () => {
  const { view, update, distance } = show(history(0, 2))
  await frames(5)
  view.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  await new Promise((resolve) => setTimeout(resolve, 200))
  update(history(0, 40))
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
})

test('a wheel that is heard of after its scroll still ends the following', async () => {
  const { view, distance, rowCount } = show(history(0, 40))
  await expect.poll(rowCount).toBe(40)
  await frames(5)
  view.scrollTop -= 100
  view.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(Math.round(distance())).toBe(100)
})

test('who goes back to the end by the button goes on writing', async () => {
  const { view, distance, rowCount } = show(history(0, 40), { composer: <input aria-label="Message" /> })
  await expect.poll(rowCount).toBe(40)
  await frames(5)
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.click()
  view.scrollTop -= 500
  await page.getByRole('button', { name: 'Scroll to end' }).click()
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
  expect(document.activeElement).toBe(field.element())
})

test('what changes its size above the view does not end the following', async () => {
  const { view, rowCount, distance } = show(history(0, 60))
  await expect.poll(rowCount).toBe(60)
  const rows = view.querySelectorAll<HTMLElement>('[data-message-id]')
  for (let step = 1; step <= 8; step++) {
    rows[40]!.style.paddingTop = `${step % 2 === 0 ? 0 : 300}px`
    rows[59]!.style.paddingBottom = `${step * 30}px`
    await frames(3)
  }
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
})

test('what the reader opens at the end does not push itself out of view', async () => {
  const Fold = () => {
    const [height, setHeight] = useState(40)
    return (
      <div style={{ height }}>
        <button type="button" onClick={() => setHeight((known) => known + 300)}>
          Details
        </button>
      </div>
    )
  }
  const { view, distance, rowCount } = show(history(0, 40), { waiting: <Fold /> })
  await expect.poll(rowCount).toBe(40)
  await expect.poll(distance).toBeLessThan(2)
  const button = view.querySelector('button')!
  const top = () => button.getBoundingClientRect().top - view.getBoundingClientRect().top
  button.click()
  await expect.poll(() => Math.round(distance())).toBe(0)
  expect(top()).toBeGreaterThan(0)
  button.click()
  button.click()
  await frames(20)
  expect(distance()).toBeGreaterThan(100)
  expect(top()).toBeGreaterThan(0)
})

test('a view that gets smaller keeps the end', async () => {
  const { view, rowCount, distance } = show(history(0, 60))
  await expect.poll(rowCount).toBe(60)
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
  // Between two frames, so that the scroll is heard of before the new size.
  await new Promise((resolve) => setTimeout(resolve, 50))
  view.style.maxHeight = `${view.clientHeight - 100}px`
  // The browser itself goes a part of the way.
  view.scrollTop += 30
  await frames(3)
  await expect.poll(() => distance()).toBeLessThanOrEqual(1)
})

test('a wish to go up stands while a page is being loaded', async () => {
  const onLoadOlder = vi.fn()
  const past = history(0, 80)
  const { view, rowCount, update } = show(past, { hasOlderMessages: true, loadingOlder: true, onLoadOlder })
  await expect.poll(rowCount).toBe(80)
  const scrollTo = async (top: number) => {
    view.scrollTop = top
    await frames(3)
  }
  await scrollTo(400)
  view.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  await scrollTo(300)
  expect(onLoadOlder).not.toHaveBeenCalled()
  update(past, { loadingOlder: false })
  await scrollTo(200)
  expect(onLoadOlder).toHaveBeenCalledOnce()
})

test('the button for earlier messages stands only where the loaded ones begin', async () => {
  const { view, rowCount } = show(history(0, 80), { hasOlderMessages: true })
  await expect.poll(rowCount).toBe(80)
  const isOffered = () => page.getByRole('button', { name: 'Load earlier messages' }).query() !== null
  expect(isOffered()).toBe(false)
  const goUp = () => {
    view.scrollTop = 0
    return isOffered()
  }
  await expect.poll(goUp).toBe(true)
})

test('a reader keeps the place while lines break anew', async () => {
  const { view, rowCount } = show(history(0, 80))
  await expect.poll(rowCount).toBe(80)
  view.scrollTop = 2000
  await frames(20)
  const rows = [...view.querySelectorAll<HTMLElement>('[data-message-id]')]
  const firstInView = () => rows.find((row) => row.getBoundingClientRect().bottom > 1)!.dataset.messageId
  const read = firstInView()
  onTestFinished(() => document.body.removeAttribute('style'))
  for (const width of [700, 330, 900]) {
    document.body.style.width = `${width}px`
    await frames(3)
    expect(firstInView()).toBe(read)
  }

  // Also in a view that has had no rest since they came there.
  await frames(20)
  view.scrollTop /= 2
  for (let step = 0; step < 12; step++) {
    await frames(1)
    view.scrollTop += 1
  }
  const next = firstInView()
  expect(next).not.toBe(read)
  document.body.style.width = '400px'
  await frames(3)
  expect(firstInView()).toBe(next)
})

test('a reader keeps the place in an answer that has grown since, in a narrower view and after a hidden one', async () => {
  const reply = (length: number): PresentedMessage => {
    const text = Array.from({ length }, (_, index) => `${index}: ${words.repeat(3)}`).join('\n\n')
    return { id: 'reply', role: 'assistant', text, streaming: true }
  }
  const past = history(0, 10)
  const { view, update, rowCount, topOf } = show([...past, reply(30)])
  await expect.poll(rowCount).toBe(11)
  await frames(5)
  view.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  view.scrollTop += topOf('reply') - view.getBoundingClientRect().top + 400
  await frames(20)
  const firstInView = () =>
    [...view.querySelectorAll('[data-message-id=reply] p')].findIndex((each) => each.getBoundingClientRect().bottom > 1)
  const read = firstInView()
  expect(read).toBeGreaterThan(1)
  onTestFinished(() => document.body.removeAttribute('style'))

  update([...past, reply(90)])
  await frames(20)
  expect(firstInView()).toBe(read)
  document.body.style.width = `${document.body.clientWidth - 40}px`
  await frames(3)
  expect(Math.abs(firstInView() - read)).toBeLessThanOrEqual(1)

  const before = firstInView()
  document.body.style.display = 'none'
  await frames(20)
  update([...past, reply(200)])
  await frames(20)
  document.body.style.display = ''
  await frames(20)
  expect(Math.abs(firstInView() - before)).toBeLessThanOrEqual(1)
})

test('a view that fails leaves the text of its message, and all others', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const fail = () => {
    throw new Error('Not what was expected')
  }
  const run = { id: 'run', type: 'workflow_run', run_id: 'r', summary: 'Nightly check' } as const
  const messages: Messages = [
    { id: 'a', role: 'assistant', text: 'Before' },
    { id: 'b', role: 'assistant', text: '', parts: [{ id: 't', type: 'text', text: 'It runs' }, run] },
    { id: 'c', role: 'assistant', text: 'After' },
  ]
  const { view, update } = show(messages, { renderWorkflowRun: fail })
  const texts = () => [...view.querySelectorAll('[data-message-id] p')].map((paragraph) => paragraph.textContent)
  expect(texts()).toEqual(['Before', 'It runs', 'Nightly check', 'After'])
  update(messages, {
    renderWorkflowRun: () => <p>Run</p>,
    renderMessageNotice: ({ id }) => (id === 'b' ? fail() : null),
  })
  expect(texts()).toEqual(['Before', 'It runs\n\nNightly check', 'After'])
  vi.restoreAllMocks()
})

test('steps of several messages stand in one list, whatever their ids', async () => {
  const step = (id: string, tool_call_id: string, parent_tool_call_id = 'none') =>
    ({
      type: 'tool_activity',
      id,
      tool_call_id,
      parent_tool_call_id,
      label: 'Read',
      status: 'completed',
      detail: tool_call_id,
    }) as const
  const work = (id: string, ...parts: ReturnType<typeof step>[]): PresentedMessage => ({
    ...{ id, role: 'assistant', text: '', run_id: 'run', schema_version: 1, parts },
  })
  const before = [work('a', step('1', 'first'), step('2', 'last')), work('b', step('1', 'next'), step('2', 'end'))]
  const { view, update } = show(before)
  await page.getByRole('button', { name: /Read/ }).click()
  const steps = () => [...view.querySelectorAll('li code')].map((detail) => detail.textContent)
  await expect.poll(steps).toEqual(['first', 'last', 'next', 'end'])
  update([...before, work('c', step('1', 'part of first', 'first'))])
  await expect.poll(steps).toEqual(['last', 'next', 'end', 'part of first'])
})

test('a laptop that travels shows the times of where it is', async () => {
  const session = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> }
  const travel = (timezoneId: string) => session.send('Emulation.setTimezoneOverride', { timezoneId })
  onTestFinished(async () => {
    await travel('')
  })
  const timeIn = async (zone: string) => {
    await travel(zone)
    return show(history(0, 1)).view.querySelector('time')!.textContent
  }
  expect(await timeIn('Europe/Berlin')).toMatch(/ 0?2:00/)
  expect(await timeIn('Asia/Tokyo')).toMatch(/ 0?9:00/)
})
