import { expect, test } from 'vitest'
import { summaryOf, withDebugLines } from './debug-lines.ts'

const at = (minute: number) => `2026-06-01T10:0${minute}:00Z`
const message = (id: string, minute: number) => ({ id, role: 'user' as const, text: id, created_at: at(minute) })

test('each line stands where it happened', () => {
  const report = {
    generated_at: at(6),
    events: [
      {
        type: 'run_ended',
        run_id: 'run_1',
        status: 'failed',
        stop_reason: 'timeout',
        error: 'Late',
        occurred_at: at(5),
      },
      { type: 'gateway_started', boot_id: '0123456789', occurred_at: at(0) },
    ],
    session: { model: 'sonnet' },
  }
  const lines = withDebugLines([message('a', 2), message('b', 7)], { report, error: 'Offline' })
  expect(lines.map(({ text }) => text)).toEqual([
    'Debug: gateway started (boot 01234567)',
    'a',
    'Debug: run run_1 ended (failed, stop: timeout). Late',
    'Debug: model sonnet',
    'b',
    'Debug: details unavailable: Offline',
  ])
})

test('the summary says what is known', () => {
  const image = `registry/agents/runtime:7@sha256:${'ab'.repeat(32)}`
  expect(
    summaryOf({
      generated_at: at(0),
      events: [],
      session: { diagnostics: { contextUsedTokens: 1_500_000, contextWindowTokens: 2_000_000 } },
      runtime: { image, observed_state: 'running', native_ready: true },
    }),
  ).toBe('context 1.5m/2m (75%) · runtime runtime:7@abababababab · gateway running, ready')
  expect(summaryOf({ generated_at: at(0), events: [] })).toBe('')
})
