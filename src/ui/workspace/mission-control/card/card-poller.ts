import { createSlots } from '#shared/slots.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { type MissionCard, readMissionCard } from './mission-card.ts'

export type LoadCard = (agentId: string, threadId: string, signal: AbortSignal) => Promise<unknown>

/** However many cards can be seen, the service writes three at a time. */
const withSlot = createSlots(3)

const firstPauseMs = 4000
const longestPauseMs = 30_000

/** Reads the card again and again, more seldom once there is one. Returns what stops it. */
export function followMissionCard(
  load: LoadCard,
  agentId: string,
  threadId: string,
  onCard: (card: MissionCard) => void,
): () => void {
  let pauseMs = firstPauseMs
  return pollWhileVisible(
    async (signal) => {
      let card: MissionCard | null = null
      try {
        card = readMissionCard(await withSlot(() => load(agentId, threadId, signal), signal))
      } finally {
        pauseMs = card ? longestPauseMs : Math.min(longestPauseMs, pauseMs * 1.5)
      }
      if (card && !signal.aborted) onCard(card)
    },
    () => pauseMs,
  )
}
