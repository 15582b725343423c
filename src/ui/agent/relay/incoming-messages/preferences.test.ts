import { expect, test } from 'vitest'
import { threadDeliveryPolicy } from '#ui/state/api/device-records.ts'
import { changeBody, isChanged, preferencesOf } from './preferences.ts'

const answer = { version: 3, restricted: true, ask_first: false, allowed_senders: ['b/agent', 'a/codex'], held: [] }

test('preferences count as changed, and are sent, only as far as the thread has them', () => {
  const plain = threadDeliveryPolicy(answer)!
  const chosen = preferencesOf(plain)
  expect(isChanged(plain, { ...chosen, senders: '\n a/codex \n\nb/agent' })).toBe(false)
  expect(isChanged(plain, { ...chosen, senders: 'a/codex' })).toBe(true)
  expect(changeBody(plain, chosen)).not.toHaveProperty('reply_with_final_answer')

  const replying = threadDeliveryPolicy({ ...answer, reply_with_final_answer: null })!
  expect(isChanged(replying, preferencesOf(replying))).toBe(false)
  expect(isChanged(replying, { ...chosen, repliesWithFinalAnswer: false })).toBe(true)
  expect(changeBody(replying, chosen)).toMatchObject({ expected_version: 3, reply_with_final_answer: null })
})

test('a policy that does not say whether it is restricted is refused, since a save would open the thread', () => {
  expect(threadDeliveryPolicy({ ...answer, restricted: undefined })).toBeUndefined()
})
