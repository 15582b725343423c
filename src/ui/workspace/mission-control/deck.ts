import type { AttentionBucket, AttentionItem } from './attention.ts'
import type { AttentionDigest } from './digest.ts'

/** Which card of which bucket lies on top. The agent is held by its id, so it stays there while others come and go. */
export interface Deck {
  readonly filter: AttentionBucket
  readonly agentId: string | null
  /** Where to go on when the agent has left the bucket. */
  readonly index: number
  readonly direction: 'forward' | 'back'
}

export const firstCard = (filter: AttentionBucket): Deck => ({ filter, agentId: null, index: 0, direction: 'forward' })

export const itemsOf = ({ items }: AttentionDigest, bucket: AttentionBucket): readonly AttentionItem[] =>
  items.filter((item) => item.bucket === bucket)

/** -1 without cards. */
export function currentIndex(deck: Deck, cards: readonly AttentionItem[]): number {
  const found = cards.findIndex(({ agentId }) => agentId === deck.agentId)
  return found < 0 ? Math.min(deck.index, cards.length - 1) : found
}

/** The next card, around both ends. */
export function moveDeck(deck: Deck, cards: readonly AttentionItem[], step: 1 | -1): Deck {
  if (cards.length < 2) return deck
  const index = (currentIndex(deck, cards) + step + cards.length) % cards.length
  return { ...deck, agentId: cards[index]!.agentId, index, direction: step === 1 ? 'forward' : 'back' }
}

/** Holds the neighbour of a card that is about to leave. */
export function leaveCard(deck: Deck, cards: readonly AttentionItem[]): Deck {
  const index = currentIndex(deck, cards)
  const neighbour = cards[index + 1] ?? cards[index - 1]
  return { ...deck, agentId: neighbour?.agentId ?? null, index: Math.max(0, index), direction: 'forward' }
}

/** Null: no card can show this agent here, so its conversation opens instead. */
export function chooseCard(deck: Deck, digest: AttentionDigest, agentId: string): Deck | null {
  const bucket = digest.items.find((item) => item.agentId === agentId)?.bucket
  if (bucket === undefined || (bucket !== deck.filter && bucket !== 'needs_you')) return null
  const cards = itemsOf(digest, bucket)
  const index = cards.findIndex((item) => item.agentId === agentId)
  const isBack = bucket === deck.filter && index < currentIndex(deck, cards)
  return { filter: bucket, agentId, index, direction: isBack ? 'back' : 'forward' }
}
