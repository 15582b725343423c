import { expect, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { emptyWorkspace } from '#ui/state/controller/snapshot.ts'
import { takeOver } from './hand-over.ts'
import type { StandIn } from './stand-in.ts'

const signedIn = { state: 'signed_in', navigationGeneration: 1 } as WorkspaceSnapshot['session']
const conversation = {} as WorkspaceSnapshot['conversation']
const opened: Partial<WorkspaceSnapshot> = { session: signedIn, conversation }

/** Follows a last view that the page could replace at once, were there a message box. */
function follow(first: Partial<WorkspaceSnapshot>) {
  const store = createSnapshotStore<WorkspaceSnapshot>({ ...emptyWorkspace, ...first })
  let isGone = false
  const standIn: StandIn = {
    lateCode: [],
    places: '',
    isPressed: () => false,
    read: () => ({
      sent: null,
      before: '',
      text: '',
      selection: null,
      conversation: '',
      pressed: null,
      menuKeys: null,
    }),
    leave: () => (isGone = true),
  }
  void takeOver(store as unknown as WorkspaceController, standIn)
  return {
    change: (next: Partial<WorkspaceSnapshot>) => store.set({ ...store.getSnapshot(), ...next }),
    isGone: () => isGone,
  }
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
])('%s is shown at once', async (_, snapshot) => {
  await expect.poll(follow(snapshot).isGone).toBe(true)
})
