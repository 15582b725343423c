import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '#shared/clock.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { emptyWorkspace } from '#ui/state/controller/snapshot.ts'
import { takeOver } from './hand-over.ts'
import type { EarlyInput, StandIn } from './stand-in.ts'

const signedIn = { state: 'signed_in', navigationGeneration: 1 } as WorkspaceSnapshot['session']
const conversation = {} as WorkspaceSnapshot['conversation']
const opened: Partial<WorkspaceSnapshot> = { session: signedIn, conversation }

/** Follows a last view that the page could replace at once, were there a message box. */
function follow(first: Partial<WorkspaceSnapshot>, input: Partial<EarlyInput> = {}) {
  const store = createSnapshotStore<WorkspaceSnapshot>({ ...emptyWorkspace, ...first })
  const change = (next: Partial<WorkspaceSnapshot>) => store.set({ ...store.getSnapshot(), ...next })
  const writeDraft = vi.fn<WorkspaceController['writeDraft']>((_, update) => {
    change({ text: update(store.getSnapshot().text) })
    return true
  })
  const send = vi.fn(async () => change({ text: '' }))
  let isGone = false
  const standIn: StandIn = {
    lateCode: [],
    places: '',
    draft: '',
    isPressed: () => false,
    read: () => ({
      sent: null,
      text: 'typed',
      selection: null,
      conversation: '',
      pressed: null,
      menuKeys: null,
      ...input,
    }),
    leave: () => (isGone = true),
  }
  void takeOver({ ...store, writeDraft, send } as unknown as WorkspaceController, standIn)
  return { writeDraft, send, change, isGone: () => isGone, text: () => store.getSnapshot().text }
}

test('the last view takes letters until the message box of the page does, however long that is', async () => {
  const { change, isGone } = follow({})
  for (const next of [{}, { session: signedIn, pending: true }, { conversation }]) {
    change(next)
    await pause(100)
    expect(isGone()).toBe(false)
  }
  change({ pending: false })
  await expect.poll(isGone).toBe(true)
})

test.each<readonly [what: string, snapshot: Partial<WorkspaceSnapshot>]>([
  ['a sign-in that has ended', { session: { state: 'signed_out', navigationGeneration: 1 } }],
  ['an error in place of the conversation', { session: signedIn, error: 'No agents.' }],
  ['an agent that starts', { ...opened, conversation: null, starting: true, data: {} as WorkspaceSnapshot['data'] }],
  ['a message box that is free while a message waits for its agent', { ...opened, sending: true, pending: true }],
])('%s is shown at once', async (_, snapshot) => {
  await expect.poll(follow(snapshot).isGone).toBe(true)
})

test('what was written before a sign-in turns out to have ended goes to nobody who signs in next', async () => {
  const { change, isGone, writeDraft } = follow({ session: { state: 'signed_out', navigationGeneration: 1 } })
  await expect.poll(isGone).toBe(true)
  change({ session: signedIn, data: {} as WorkspaceSnapshot['data'] })
  await pause(20)
  expect(writeDraft).not.toHaveBeenCalled()
})

test('a draft that the last view does not show stays, whatever is sent from there', async () => {
  const page = { selected_agent: { id: 'agent' } } as WorkspaceSnapshot['page']
  const data = {} as WorkspaceSnapshot['data']
  const { send, text } = follow(
    { ...opened, data, page, conversationId: mainConversation, text: 'A long draft' },
    { sent: 'Is the ferry full?', text: '', conversation: conversationKey('agent') },
  )
  await expect.poll(() => send.mock.calls).toEqual([['Is the ferry full?']])
  expect(text()).toBe('A long draft')
})

test('what was sent from the last view waits until nothing else is on its way, also when that begins anew', async () => {
  const page = { selected_agent: { id: 'agent' } } as WorkspaceSnapshot['page']
  const waiting = { ...opened, sending: true, pending: true, data: {} as WorkspaceSnapshot['data'], page }
  const { change, isGone, send } = follow(waiting, { sent: 'Second', conversation: conversationKey('agent') })
  await expect.poll(isGone).toBe(true)
  change({ pending: false })
  await Promise.resolve()
  change({ pending: true })
  await pause(20)
  expect(send).not.toHaveBeenCalled()
  change({ pending: false })
  await expect.poll(() => send.mock.calls).toEqual([['Second']])
})

test('the caret stays where it was, also behind a draft that the last view does not show', async () => {
  document.body.innerHTML = `<section data-conversation><fieldset aria-label="Message composer"><textarea></textarea></fieldset></section>`
  onTestFinished(() => document.body.replaceChildren())
  const field = document.querySelector('textarea')!
  field.value = 'A long draft\n\ntyped'
  await expect.poll(follow(opened, { selection: [2, 2] }).isGone).toBe(true)
  await expect.poll(() => field.value.slice(field.selectionStart)).toBe('ped')
})
