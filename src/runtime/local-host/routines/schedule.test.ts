import { expect, test } from 'vitest'
import { dueRun } from './schedule.ts'

const minutes = (count: number) => count * 60_000
const routine = {
  id: 'routine',
  threadId: 'thread',
  text: 'Look around',
  intervalMinutes: 10,
  isEnabled: true,
  missed: 0,
  nextAt: minutes(100),
  lastAt: null,
  lastTurn: null,
}

test.each([
  { when: 'before its time', now: 99, canRun: true, expected: null },
  { when: 'in time', now: 100.1, canRun: true, expected: { dueAt: 100, nextAt: 110, missed: 0 } },
  { when: 'while it cannot run', now: 100.1, canRun: false, expected: { dueAt: null, nextAt: 110, missed: 1 } },
  { when: 'a little too late', now: 101, canRun: true, expected: { dueAt: null, nextAt: 110, missed: 1 } },
  { when: 'after a night', now: 580.2, canRun: true, expected: { dueAt: 580, nextAt: 590, missed: 48 } },
  {
    when: 'after a night, amid an interval',
    now: 585,
    canRun: true,
    expected: { dueAt: null, nextAt: 590, missed: 49 },
  },
  { when: 'with the clock set back', now: 20, canRun: true, expected: { dueAt: null, nextAt: 30, missed: 0 } },
])('a routine that is looked at $when', ({ now, canRun, expected }) => {
  const due = dueRun(routine, minutes(now), canRun)
  if (!expected) return expect(due).toBe(null)
  expect(due?.dueAt).toBe(expected.dueAt === null ? null : minutes(expected.dueAt))
  expect(due?.routine).toMatchObject({ nextAt: minutes(expected.nextAt), missed: expected.missed })
})
