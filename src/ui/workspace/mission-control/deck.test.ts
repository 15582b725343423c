import { expect, test } from 'vitest'
import { type AttentionBucket, type AttentionItem } from './attention.ts'
import { chooseCard, currentIndex, firstCard, leaveCard, moveDeck } from './deck.ts'
import type { AttentionDigest } from './digest.ts'

const item = (agentId: string, bucket: AttentionBucket = 'needs_you') => ({ agentId, bucket }) as AttentionItem
const cards = ['a', 'b', 'c'].map((id) => item(id))
const top = (deck: ReturnType<typeof firstCard>, left = cards) => left[currentIndex(deck, left)]?.agentId

test('the deck goes round, and a card that leaves makes room for its neighbour', () => {
  const first = firstCard('needs_you')
  const last = moveDeck(first, cards, -1)
  expect([top(first), top(last), top(moveDeck(last, cards, 1))]).toEqual(['a', 'c', 'a'])
  const middle = moveDeck(first, cards, 1)
  expect(top(leaveCard(middle, cards), cards.toSpliced(1, 1))).toBe('c')
  expect(top(leaveCard(last, cards), cards.slice(0, 2))).toBe('b')
  expect(top(leaveCard(first, [item('a')]), [])).toBeUndefined()
  expect(moveDeck(first, [item('a')], 1)).toBe(first)
})

test('an agent that needs the person is shown from every bucket, another one only in its own', () => {
  const digest = { items: [...cards, item('w', 'working'), item('d', 'done')] } as unknown as AttentionDigest
  expect(chooseCard(firstCard('done'), digest, 'b')).toMatchObject({ filter: 'needs_you', agentId: 'b', index: 1 })
  expect(chooseCard(firstCard('needs_you'), digest, 'w')).toBeNull()
  expect(chooseCard(firstCard('working'), digest, 'w')).toMatchObject({ filter: 'working', agentId: 'w' })
  expect(chooseCard(moveDeck(firstCard('needs_you'), cards, -1), digest, 'a')?.direction).toBe('back')
})
