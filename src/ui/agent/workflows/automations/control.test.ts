import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { automation, workflowRun } from '#ui/state/api/workflow-records.ts'
import { keepBeyondWindow } from '#ui/base/common/kept-state.ts'
import type { WorkflowApi } from '../run/run-store.ts'
import { freeScheduleKey, scheduleDraft, scheduleSave } from './change-bodies.ts'
import { createAutomationControl } from './control.ts'

const record = (key: string, more: object = {}) =>
  automation({
    id: key,
    key,
    name: key,
    revision: 1,
    can_run: true,
    can_manage: true,
    can_schedule: true,
    version: { id: `${key}-1`, definition: {}, rows: [] },
    ...more,
  })!

interface Held {
  readonly name: string
  readonly call: Record<string, unknown>
  readonly resolve: (value: unknown) => void
  readonly reject: (error: unknown) => void
}

/** Starts, saves and changes wait until the test answers them. */
async function openOn(key: string, signIn: object = {}, read: object = {}, runs: readonly object[] = []) {
  const held: Held[] = []
  const hold = (name: string) => (call: Record<string, unknown>) =>
    new Promise((resolve, reject) => held.push({ name, call, resolve, reject }))
  const api = {
    automations: async () => ({ items: [] }),
    automation: async ({ automationKey }: { automationKey: string }) => record(automationKey, read),
    workflowRuns: async () => ({ items: runs }),
    runAutomation: hold('run'),
    saveAutomation: hold('save'),
    changeAutomationSchedule: hold('schedule'),
  } as unknown as WorkflowApi
  const control = createAutomationControl({ api, call: { organizationId: 'org', agentId: 'agent' }, signIn })
  control.open()
  control.select(key)
  await settle()
  return {
    control,
    held,
    state: control.getSnapshot,
    requestIds: () => held.map(({ call }) => (call.body as never)['request_id']),
  }
}
const settle = () => new Promise((resolve) => setTimeout(resolve))
const run = workflowRun({ id: 'run_1', status: 'running' })

test('a start whose answer was lost is repeated under its id; a refused or successful one is not', async () => {
  const { control, held, requestIds } = await openOn('a')
  const start = (input: object) => {
    const result = control.runNow({ ...input })
    return async (end: (one: Held) => void) => {
      end(held.at(-1)!)
      return result
    }
  }
  const first = start({ a: 1, b: { c: 2, d: 3 } })
  expect(await control.runNow({})).toBe(false)
  expect(await first(({ reject }) => reject(new Error('The line is cut')))).toBe(false)
  // An editor that opens now can be written in at once.
  control.clearScheduleErrors()
  expect(control.getSnapshot()).toMatchObject({ error: null, loading: false })
  expect(await start({ b: { d: 3, c: 2 }, a: 1 })(({ reject }) => reject(new TavApiError('No', { status: 409 })))).toBe(
    false,
  )
  expect(await start({ a: 1, b: { c: 2, d: 3 } })(({ resolve }) => resolve(run))).toBe(true)
  expect(control.getSnapshot().openedRun).toBe(run)
  void start({ a: 1, b: { c: 2, d: 3 } })
  const [lost, repeated, afterRefusal, afterSuccess] = requestIds()
  expect(repeated).toBe(lost)
  expect(new Set([lost, afterRefusal, afterSuccess]).size).toBe(3)
})

test('who starts again after a lost answer and a restart gets the same run, unless they know that it has ended', async () => {
  const left = new Map<string, unknown>()
  const restart = (...runs: readonly object[]) => {
    const signIn = {}
    keepBeyondWindow(signIn, left)
    return openOn('a', signIn, {}, runs)
  }
  const before = await restart()
  const started = before.control.runNow({})
  before.held[0]!.reject(new Error('The line is cut'))
  await started

  const ended = workflowRun({ id: 'run_1', status: 'succeeded' })!
  for (const [answer, ...listed] of [[ended, ended], [{ ...ended, finished_at: '2026-01-01T00:00:00Z' }]]) {
    const { control, held, requestIds } = await restart(...listed)
    void control.runNow({})
    expect(requestIds()).toEqual(before.requestIds())
    held[0]!.resolve(answer)
    await settle()
    expect(new Set(requestIds()).size).toBe(2)
    // The next start repeats the lost one too.
    for (const [name] of left) left.set(name, before.requestIds()[0])
  }
})

test('an answer that comes after the person went elsewhere changes nothing, and ends its request', async () => {
  const { control, held, state, requestIds } = await openOn('a')
  const started = control.runNow({})
  control.select('b')
  await settle()
  expect(state()).toMatchObject({ selected: 'b', starting: false, automation: { key: 'b' } })
  const shown = state()
  held[0]!.resolve(run)
  expect(await started).toBe(false)
  expect(state()).toBe(shown)
  control.select('a')
  await settle()
  void control.runNow({})
  expect(requestIds()[1]).not.toBe(requestIds()[0])

  control.select('a')
  await settle()
  control.edit()
  control.setDraft('{"steps": []}')
  const saved = control.save()
  control.back()
  held.at(-1)!.resolve(record('a', { revision: 2 }))
  await saved
  expect(state()).toMatchObject({ selected: null, editing: false, saving: false, automation: { revision: 1 } })
})

test('a schedule counts as saved also after the person went elsewhere', async () => {
  const { control, held, state } = await openOn('a')
  const saved = control.changeSchedule({ action: 'save' })
  control.select('b')
  await settle()
  held.at(-1)!.resolve(record('a', { revision: 2 }))
  expect(await saved).toEqual({ ok: true })
  expect(state().automation?.key).toBe('b')
})

test('a refused save keeps what was written, and text that is no JSON is not sent', async () => {
  const { control, held, state } = await openOn('a')
  control.edit()
  control.setDraft('{')
  await control.save()
  expect([held.length, state().editing, state().saving]).toEqual([0, true, false])
  control.setDraft('{"steps": []}')
  const saved = control.save()
  held[0]!.reject(new TavApiError('It changed.', { status: 409 }))
  await saved
  expect(state()).toMatchObject({ error: 'It changed.', editing: true, draft: '{"steps": []}', saving: false })
})

test('a definition that somebody else overtook is saved over theirs once the person knows', async () => {
  const [signIn, read] = [{}, {} as { revision?: number }]
  const { control, held, state } = await openOn('a', signIn, read)
  control.edit()
  control.setDraft('{"steps": [1]}')
  const refused = control.save()
  read.revision = 2
  held[0]!.reject(new TavApiError('It changed.', { status: 409 }))
  await refused
  expect(state()).toMatchObject({ editing: true, isOutdated: true, error: null, draft: '{"steps": [1]}' })

  // Also after a look at something else.
  control.dispose()
  const again = await openOn('a', signIn, read)
  again.control.edit()
  expect(again.state()).toMatchObject({ isOutdated: true, draft: '{"steps": [1]}' })
  const saved = again.control.save()
  expect(again.held[0]!.call).toMatchObject({ definition: { steps: [1] }, expectedRevision: 2 })
  again.held[0]!.resolve(record('a', { revision: 3 }))
  await saved
  again.control.edit()
  expect(again.state()).toMatchObject({ isOutdated: false, draft: '{}' })
})

test('a schedule whose change lost its answer is shown as it is now', async () => {
  const schedule = (paused: boolean) => ({
    id: 's',
    key: 'primary',
    paused,
    can_pause: !paused,
    schedule: { type: 'cron' },
  })
  const read = { schedules: [schedule(false)] }
  const { control, held, state } = await openOn('a', {}, read)
  const change = control.changeSchedule({ action: 'pause', schedule_key: 'primary' })
  read.schedules = [schedule(true)]
  held.at(-1)!.reject(new Error('Line cut'))
  expect(await change).toEqual({ ok: false, error: 'Line cut' })
  await settle()
  expect(state()).toMatchObject({ error: 'Line cut', loading: false, automation: { schedules: [{ paused: true }] } })
})

test('a new schedule whose saving lost its answer counts as saved once it is sent again, and only that one', async () => {
  const stored = (seconds: number) => ({
    id: 's',
    key: 'primary',
    version_number: 1,
    revision: 1,
    schedule: { type: 'interval', seconds, anchor: 'now' },
  })
  const read: { schedules?: object[] } = {}
  const { control, held, state } = await openOn('a', {}, read)
  const known = record('a')
  const saveOver = async (seconds: number) => {
    const saved = control.changeSchedule(scheduleSave(known, null, scheduleDraft(null, []), {}))
    read.schedules = [stored(seconds)]
    held.at(-1)!.reject(new TavApiError('It changed.', { status: 409 }))
    return saved
  }
  expect(await saveOver(60)).toEqual({ ok: false, error: 'It changed.' })
  // Whoever gives up then sees what stands there.
  control.clearScheduleErrors()
  await settle()
  expect(state()).toMatchObject({ error: null, automation: { schedules: [{ schedule: { seconds: 60 } }] } })
  expect(await saveOver(900)).toEqual({ ok: true })
  expect(state()).toMatchObject({ saving: false, error: null, automation: { schedules: [{ id: 's' }] } })
})

test('a schedule goes back with what the person cannot see', () => {
  const before = record('a', {
    schedules: [
      { id: 's', key: 'primary', schedule: { type: 'interval', seconds: 90, anchor: { at: 5 } }, revision: 4 },
      { id: 't', key: 'schedule-2', schedule: { type: 'cron', expression: '0 9 * * *', timezone: 'UTC' } },
    ],
  })
  const [schedule] = before.schedules
  const draft = scheduleDraft(schedule!, before.schedules)
  const savedWith = (change: object) =>
    (scheduleSave(before, schedule!, { ...draft, ...change }, {}).settings as { schedule: unknown }).schedule
  expect(draft.minutes).toBe('1.5')
  expect(savedWith({})).toEqual({ type: 'interval', seconds: 90, anchor: { at: 5 } })
  expect(savedWith({ minutes: String(100 / 60) })).toMatchObject({ seconds: 100 })
  expect(savedWith({ type: 'cron' })).toEqual({ type: 'cron', expression: '0 9 * * 1-5', timezone: 'UTC' })
  expect(freeScheduleKey(before.schedules)).toBe('schedule-3')
})

test('a definition that is being written is there again after a look at something else', async () => {
  const signIn = {}
  const { control } = await openOn('a', signIn)
  control.edit()
  control.setDraft('{ "steps": [')
  control.dispose()
  const again = await openOn('a', signIn)
  again.control.edit()
  expect(again.state().draft).toBe('{ "steps": [')
  again.control.cancel()
  await settle()
  again.control.edit()
  expect(again.state().draft).toBe('{}')
})

test('a definition whose saving lost its answer is not called somebody else’s afterwards', async () => {
  const signIn = {}
  const { control, held } = await openOn('a', signIn)
  control.edit()
  control.setDraft('{"steps": []}')
  const saved = control.save()
  held[0]!.reject(new Error('The line was cut.'))
  await saved
  control.dispose()
  const version = { id: 'a-2', definition: { steps: [] }, rows: [] }
  const again = await openOn('a', signIn, { revision: 2, version })
  again.control.edit()
  expect(again.state()).toMatchObject({ isOutdated: false, editing: true })
})
