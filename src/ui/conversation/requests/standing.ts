import type { InteractionEntry } from './store/types.ts'

/** How a request stands with the person, whatever it asks. Nothing else decides what can be pressed. */
export interface RequestStanding {
  /** Nobody has answered, and an answer still counts. */
  readonly isOpen: boolean
  /** The card takes part in the conversation as it is now, not in one that is over. */
  readonly isLive: boolean
  /** It waits for this person, and not only for others. */
  readonly isAsking: boolean
  readonly isSending: boolean
  /** An answer may have arrived. Sending the same again tells, and counts once. */
  readonly mustSendAgain: boolean
  readonly mustRefresh: boolean
  readonly mayRespond: boolean
  readonly mayCancel: boolean
  readonly mayConnect: boolean
}

export function standingOf(entry: InteractionEntry, isHistorical = false): RequestStanding {
  const { interaction, pending, uncertain, isStale } = entry
  const isOpen = interaction?.status === 'awaiting_input' && interaction.response === null
  const isActionable = interaction !== null && !isHistorical && !pending && !uncertain && !isStale
  const { can_respond, can_cancel, can_connect } = interaction?.capabilities ?? {}
  return {
    isOpen,
    isLive: !isHistorical,
    isAsking: !isHistorical && isOpen && (can_respond === true || can_connect === true),
    isSending: pending,
    mustSendAgain: !isHistorical && uncertain && !pending && (isOpen || interaction === null),
    mustRefresh: !isHistorical && !pending && (isStale || interaction === null),
    mayRespond: isActionable && isOpen && can_respond === true,
    mayCancel: isActionable && isOpen && can_cancel === true,
    mayConnect: isActionable && isOpen && can_connect === true,
  }
}
