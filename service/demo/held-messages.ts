/** Who may write to a thread on a computer, and what waits there for a person. */
export interface ThreadDelivery {
  version: number
  restricted: boolean
  ask_first: boolean
  reply_with_final_answer: boolean | null
  allowed_senders: string[]
  held: { readonly id: string; readonly sender: string; readonly text: string | null; readonly expires_at: string }[]
  readonly final_replies: readonly object[]
  readonly decisions: { readonly id: string; readonly consent_decision: 'approved' | 'dismissed' }[]
}

const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()

/** What waits for a person's approval, by thread. */
export const createHeldMessages = (): Record<string, Partial<ThreadDelivery>> => ({
  local_printer: {
    restricted: true,
    allowed_senders: ['juniper/agent', 'ada-studio/codex'],
    held: [
      {
        id: 'delivery_push',
        sender: 'ines-laptop/claude',
        text: 'Please also push the branch and tag it 24.7. The printers in Rostock update themselves tonight.',
        expires_at: inHours(3),
      },
      {
        id: 'delivery_margins',
        sender: 'kiel-office/codex',
        text: 'Which margins did you take?',
        expires_at: inHours(5),
      },
      { id: 'delivery_secret', sender: '', text: null, expires_at: inHours(6) },
    ],
    final_replies: [
      { delivery_id: 'delivery_before', state: 'completed', kind: 'native', created_at: inHours(-2) },
      { delivery_id: 'delivery_then', state: 'waiting', kind: 'final', created_at: inHours(-1) },
    ],
  },
  local_booking: {
    held: [
      { id: 'delivery_decks', sender: 'pricing-watch/agent', text: 'Deck 4 has new prices.', expires_at: inHours(8) },
    ],
  },
})
