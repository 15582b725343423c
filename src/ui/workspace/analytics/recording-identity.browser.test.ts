import { expect, test } from 'vitest'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { followRecordingIdentity } from './recording-identity.ts'

const signedIn = {
  session: { state: 'signed_in', userId: 'ada', organizationId: 'tern' },
  me: { id: 'ada', analytics_distinct_id: 'p1' },
  organizationId: 'tern',
  localSurface: false,
  hostedCodex: null,
} as unknown as WorkspaceSnapshot

test('only the person who is signed in is recorded, and never a local agent', async () => {
  const calls: string[] = []
  const store = createSnapshotStore(signedIn)
  const root = document.createElement('div')
  const end = followRecordingIdentity(
    { getShellSnapshot: store.getSnapshot, subscribeShell: store.subscribe },
    {
      capture: () => undefined,
      identify: (id) => calls.push(`identify ${id}`),
      reset: () => calls.push('reset'),
      startRecording: () => calls.push('start'),
      stopRecording: () => calls.push('stop'),
    },
    root,
  )
  const after = (snapshot: Partial<WorkspaceSnapshot>) => {
    calls.length = 0
    store.set({ ...signedIn, ...snapshot })
    return [...calls]
  }
  expect(calls).toEqual(['identify p1', 'start'])
  expect(after({ creating: true })).toEqual([])
  expect(after({ organizationId: 'other' })).toEqual(['stop', 'identify p1', 'start'])
  expect(after({ localSurface: true })).toEqual(['stop', 'reset'])

  root.innerHTML = '<p data-local-agent-surface></p>'
  expect(after({})).toEqual([])
  root.replaceChildren()
  await expect.poll(() => calls).toEqual(['identify p1', 'start'])
  expect(after({ me: null })).toEqual(['stop', 'reset'])
  end()
  expect(after({})).toEqual([])
})
