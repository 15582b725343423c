import { expect, test, vi } from 'vitest'
import type { Page, PageCall, PageCaller } from '#platform/contract.ts'
import { answerCalls, type BridgeHandlers } from './answer-calls.ts'

const own: PageCaller = { pageId: 'window', isMainFrame: true, frameAddress: 'app://page/', isCurrent: () => true }

test.each([
  { who: 'the own page', caller: own, operation: 'status', isAnswered: true },
  { who: 'a frame within it', caller: { ...own, isMainFrame: false }, operation: 'status', isAnswered: false },
  { who: 'another window', caller: { ...own, pageId: 'other' }, operation: 'status', isAnswered: false },
  { who: 'another address', caller: { ...own, frameAddress: '' }, operation: 'status', isAnswered: false },
  { who: 'a name that is no operation', caller: own, operation: 'constructor', isAnswered: false },
])('$who: answered $isAnswered', async ({ caller, operation, isAnswered }) => {
  let call: (call: PageCall) => Promise<unknown> = () => expect.unreachable()
  const page = { id: own.pageId, address: own.frameAddress, handleCalls: (answer: typeof call) => (call = answer) }
  const status = vi.fn(() => 'signed in')
  answerCalls(page as unknown as Page, { status } as unknown as BridgeHandlers)
  const answer = call({ operation, arguments: [], caller })
  if (isAnswered) await expect(answer).resolves.toBe('signed in')
  else await expect(answer).rejects.toThrow('Untrusted desktop request')
  expect(status).toHaveBeenCalledTimes(isAnswered ? 1 : 0)
})
