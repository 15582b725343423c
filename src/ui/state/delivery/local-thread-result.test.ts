import { expect, test } from 'vitest'
import { LocalThreadReadError, readLocalThreadResult } from './local-thread-result.ts'

const waiting = 'Waiting for this computer. Keep qil control daemon running, then refresh.'

test.each([
  [
    { result_expired: true, result: { ok: false } },
    'This cached result expired. Refresh the local thread to read it again.',
  ],
  [{ state: 'failed', result: { ok: false, error: 'No such thread' } }, 'No such thread'],
  [{ state: 'queued', delivery: { message: 'Held for approval' } }, 'Held for approval'],
  [{ state: 'claimed', delivery: { message: 'Held for approval' } }, waiting],
  [{ state: 'queued' }, waiting],
  [
    { state: 'uncertain', provider: 'claude' },
    'Claude did not confirm this request. Inspect the thread before sending again.',
  ],
  [{ state: 'expired' }, 'This computer could not complete the request. Open Codex and refresh.'],
  [{ state: 'completed' }, 'The computer did not return a result.'],
])('%o has no result', (operation, message) => {
  expect(() => readLocalThreadResult({ id: 'op', state: 'completed', ...operation })).toThrow(message)
})

test('the result of a local thread', () => {
  const operation = { id: 'op', state: 'completed', action: 'threads.read', result: { ok: true, data: {} } }
  expect(readLocalThreadResult(operation)).toBe(operation.result)
  const failed = { ...operation, result: { ok: false, error: 'Gone' } }
  expect(() => readLocalThreadResult(failed)).toThrow(LocalThreadReadError)
})
