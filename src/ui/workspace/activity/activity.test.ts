import { expect, test } from 'vitest'
import type { AutomationRun } from './activity-records.ts'
import { automationActivityRows } from './automation-rows.ts'
import { activityThreadsOf } from './use-activity-snapshot.ts'

const now = Date.parse('2026-06-10T12:00:00Z')
const run = (id: string, path: string, status: string, needs_you = false): AutomationRun => ({
  id,
  workflow_path: `workflows/${path}.yml`,
  status,
  needs_you,
  started_at: '2026-06-10T11:55:00Z',
})
const workflow = (path: string, lastRunAt: string | null = null) => ({
  path: `workflows/${path}.yml`,
  name: path.toUpperCase(),
  lastRunAt,
})
const rows = (...inputs: [AutomationRun[], ReturnType<typeof workflow>[]]) =>
  automationActivityRows(...inputs, now).map(({ name, detail }) => `${name}: ${detail}`)

test('what goes on comes first, then what each of the others did last', () => {
  const runs = [
    run('1', 'a', 'lost'),
    run('2', 'b', 'waiting', true),
    run('3', 'c', 'running'),
    run('4', 'a', 'succeeded'),
    run('5', 'f', 'needs_approval'),
    run('6', 'g', 'sleeping'),
  ]
  expect(rows(runs, [])).toEqual([
    'c: Running',
    'b: Needs you',
    'f: Needs you',
    'a: Failed · 5m',
    'a: Done · 5m',
    'g: Waiting · 5m',
  ])
  expect(rows(runs, [workflow('a'), workflow('b'), workflow('d', '2026-06-10T10:00:00Z'), workflow('e')])).toEqual([
    'c: Running',
    'B: Needs you',
    'f: Needs you',
    'A: Failed · 5m',
    'D: Ran · 2h',
    'E: No recent runs',
  ])
})

test('threads that cannot be read are shown as they were', () => {
  const row = { id: 't', active: true, title: 'Fix it' }
  const entry = { conversationId: 'main', rows: [row], running: 1, judging: false }
  expect(activityThreadsOf(entry, undefined)).toEqual({ subagents: [row], stale: false })
  expect(activityThreadsOf({ ...entry, rows: [], unavailable: true }, [row])).toEqual({ subagents: [row], stale: true })
  expect(activityThreadsOf({ ...entry, rows: [], unavailable: true }, undefined)).toBeNull()
  expect(activityThreadsOf({ ...entry, accessDenied: true }, [row])).toBeNull()
  expect(activityThreadsOf(undefined, [row])).toEqual({ subagents: [row], stale: false })
  expect(activityThreadsOf(undefined, undefined)).toBeUndefined()
})
