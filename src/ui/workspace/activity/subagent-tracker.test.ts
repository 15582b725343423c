import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { workspaceViewKey } from '#shared/keys.ts'
import type { SubagentsPage } from '#ui/state/api/clients/workspace.ts'
import { createTestClock } from '#ui/state/delivery/test-clock.ts'
import { createSubagentTracker } from './subagent-tracker.ts'

const row = (id: string, active = true) => ({ id, active })
const settled = () => new Promise((done) => setTimeout(done))

/** A tracker over a service whose answers can be exchanged, with the reads that reached it. */
function track() {
  const clock = createTestClock()
  const reads: { agentId: string; conversationId: string; signal: AbortSignal | undefined }[] = []
  const service = { answer: (): SubagentsPage | Promise<SubagentsPage> => ({ subagents: [], judging: false }) }
  const tracker = createSubagentTracker(
    {
      async subagents({ agentId, conversationId, signal }) {
        reads.push({ agentId, conversationId, signal })
        return service.answer()
      },
    },
    'o',
    clock,
  )
  const wait = async (ms: number) => {
    clock.advance(ms)
    await settled()
  }
  return { tracker, reads, service, wait, agents: () => reads.splice(0).map(({ agentId }) => agentId) }
}

test('a busy conversation is read every 5 s, a quiet one every 30 s, and another agent only while helpers run', async () => {
  const { tracker, service, wait, agents } = track()
  service.answer = () => ({ subagents: [row('s1'), row('s2', false)], judging: false })
  tracker.focus('a1', 'main')
  await settled()
  expect(tracker.getSnapshot().a1).toMatchObject({ running: 1, judging: false, conversationId: 'main' })
  await wait(5000)
  expect(agents()).toEqual(['a1', 'a1'])

  service.answer = () => ({ subagents: [], judging: false })
  tracker.focus('a2', 'main')
  await settled()
  await wait(29_999)
  expect(agents()).toEqual(['a2'])
  await wait(1)
  expect(agents().toSorted()).toEqual(['a1', 'a2'])
  await wait(30_000)
  expect(agents()).toEqual(['a2'])
  tracker.focus('a2', 'main', true)
  await settled()
  await wait(5000)
  expect(agents()).toEqual(['a2', 'a2'])
})

test('a hidden window asks for nothing; shown again, it asks at once', async () => {
  const { tracker, service, wait, reads, agents } = track()
  const answer = Promise.withResolvers<SubagentsPage>()
  service.answer = () => answer.promise
  tracker.focus('a1')
  tracker.setVisible(false)
  expect(reads[0]!.signal!.aborted).toBe(true)
  answer.resolve({ subagents: [row('late')], judging: false })
  await wait(60_000)
  expect(agents()).toEqual(['a1'])
  expect(tracker.getSnapshot()).toEqual({})
  tracker.setVisible(true)
  expect(agents()).toEqual(['a1'])
})

test('a failed read keeps what is known; a refused agent loses it', async () => {
  const { tracker, service, wait } = track()
  const denied: string[] = []
  tracker.onAccessDenied((agentId) => denied.push(agentId))
  service.answer = () => Promise.reject(new Error('offline'))
  tracker.focus('a1')
  await settled()
  expect(tracker.getSnapshot().a1).toMatchObject({ unavailable: true, rows: [] })
  service.answer = () => ({ subagents: [row('s1')], judging: false })
  await wait(30_000)
  service.answer = () => Promise.reject(new Error('offline'))
  await wait(5000)
  expect(tracker.getSnapshot().a1).toMatchObject({ stale: true, running: 1 })
  tracker.focus('a2')
  await wait(30_000)
  expect(tracker.getSnapshot().a1).toMatchObject({ stale: true, running: 1 })
  service.answer = () => ({ subagents: [row('s1'), row('s2')], judging: false })
  await wait(30_000)
  expect(tracker.getSnapshot().a1).toMatchObject({ running: 2 })
  tracker.focus('a1')
  await settled()
  service.answer = () => Promise.reject(new TavApiError('Gone', { status: 404 }))
  await wait(5000)
  expect(tracker.getSnapshot().a1).toMatchObject({ accessDenied: true, unavailable: true, rows: [], running: 0 })
  expect(denied).toEqual(['a1'])
})

test('a thread has helpers of its own, and those of the main conversation are still told', async () => {
  const { tracker, service, wait, reads } = track()
  service.answer = () => ({ subagents: [row('s1')], judging: true })
  tracker.focus('a1', 'main')
  await settled()
  tracker.focus('a1', 't1')
  const thread = workspaceViewKey('a1', 't1')
  expect(tracker.getSnapshot()).toMatchObject({ a1: { running: 1 } })
  expect(tracker.getSnapshot()[thread]).toBeUndefined()
  service.answer = () => ({ subagents: [], judging: false })
  await settled()
  reads.length = 0
  await wait(30_000)
  expect(reads.map(({ conversationId }) => conversationId).toSorted()).toEqual(['main', 't1'])
  tracker.focus('a2')
  expect(tracker.getSnapshot()[thread]).toBeUndefined()
})
