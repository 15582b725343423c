import { describe, expect, it } from 'vitest'
import type { RunStatus, RunStep } from '#shared/records/cards/run.ts'
import { linesWithComments, unreadNote } from './diff/diff-model.ts'
import { funnelGroups, funnelSteps, largestDrop, rateChange } from './funnel/funnel-model.ts'
import { describeFolded, failurePoint, foldSteps, stepDuration } from './run/run-model.ts'
import { frameRows, packageName } from './stack-trace/stack-trace-model.ts'

describe('funnel', () => {
  const count = (...counts: number[]) => funnelSteps(counts.map((value) => ({ name: '', count: value })))

  it('has no rates where nobody came', () => {
    expect(count(0, 0, 0).map(({ ofFirst, rate }) => [ofFirst, rate])).toEqual([
      [0, null],
      [0, null],
      [0, null],
    ])
  })

  it('finds the largest drop among more than two steps', () => {
    expect(largestDrop(count(100, 10))).toBeNull()
    expect(largestDrop(count(100, 100, 100))).toBeNull()
    expect(largestDrop(count(100, 50, 25, 20))?.count).toBe(50)
  })

  it.each([
    [400, 419, 'flat', false],
    [400, 420, 'down', true],
    [440, 420, 'up', false],
  ])('compares %d of 1000 with %d', (now, before, dir, hasFallen) => {
    const [, step] = funnelSteps([
      { name: 'a', count: 1000, previous_count: 1000 },
      { name: 'b', count: now, previous_count: before },
    ])
    expect(rateChange(step!)).toMatchObject({ dir, hasFallen })
  })

  it('sums small groups', () => {
    const groups = Array.from({ length: 7 }, (_, index) => ({ value: `g${index}`, counts: [index, index] }))
    const steps = [
      { name: 'a', count: 21 },
      { name: 'b', count: 21 },
    ]
    const rows = funnelGroups({ steps, breakdown: { property: 'p', groups } } as never)
    expect(rows.map(({ label }) => label)).toEqual(['g6', 'g5', 'g4', 'g3', 'g2', '2 others'])
  })
})

describe('run', () => {
  const step = (id: string, status: RunStatus, more: Partial<RunStep> = {}): RunStep => ({
    id,
    name: id,
    status,
    ...more,
  })
  const passed = (length: number) =>
    Array.from({ length }, (_, index) => step(`p${index}`, 'passed', { duration_s: 60 }))

  it('folds what needs no attention', () => {
    expect(foldSteps([step('f', 'failed'), ...passed(4)]).folded).toHaveLength(0)
    const { shown, folded } = foldSteps([...passed(5), step('f', 'failed')])
    expect([shown.length, describeFolded(folded)]).toEqual([1, '5 passed · 5m'])
    expect(describeFolded([step('a', 'skipped')])).toBe('1 skipped')
  })

  it('finds the innermost failure', () => {
    const inner = step('inner', 'failed')
    expect(
      failurePoint(step('top', 'failed', { children: [passed(1)[0]!, step('mid', 'failed', { children: [inner] })] })),
    ).toBe(inner)
    expect(failurePoint(step('top', 'failed'))).toBeNull()
  })

  it('counts a running step until it was read', () => {
    const running = step('r', 'running', { started_at: '2026-06-10T09:12:30Z' })
    expect(stepDuration(running, '2026-06-10T09:14:00Z')).toBe(90)
  })
})

describe('stack trace', () => {
  const frame = (file: string, in_app: boolean) => ({ file, in_app })

  it('gathers library frames around the top one', () => {
    const rows = frameRows([frame('a', false), frame('b', true), frame('c', false), frame('d', false)])
    expect(rows.map((row) => (row.kind === 'frame' ? row.isTop : row.frames.length))).toEqual([1, true, 2])
    expect(frameRows([frame('a', false), frame('b', false)]).map(({ kind }) => kind)).toEqual(['frame', 'library'])
    expect(frameRows([])).toEqual([])
  })

  it.each([
    ['/app/node_modules/@scope/name/index.js', '@scope/name'],
    ['lib/python3/site-packages/django/http.py', 'django'],
    ['https://cdn.example/app.js', 'cdn.example'],
    ['/usr/lib/x.so', null],
    ['src/main.ts', 'src'],
  ])('%s belongs to %s', (file, name) => expect(packageName(file)).toBe(name))
})

describe('diff', () => {
  it('puts a comment below the line of its own side', () => {
    const hunk = {
      old_start: 9,
      new_start: 10,
      lines: [
        [' ', 'a'],
        ['-', 'b'],
      ] as [' ' | '-', string][],
    }
    const comment = { id: '1', path: 'x', line: 10, side: 'old', body: 'Why?' } as const
    expect(linesWithComments([hunk], [comment])[0]!.map(({ comments }) => comments.length)).toEqual([0, 1])
  })

  it('closes the reason with one full stop', () => {
    expect([unreadNote('too large'), unreadNote('too large…')]).toEqual([
      'too large. Nothing here says it is fine.',
      'too large… Nothing here says it is fine.',
    ])
  })
})
