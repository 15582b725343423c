import type { InteractionResponse } from '#shared/records/interaction-response.ts'
import type { Interaction } from '#shared/records/interaction.ts'
import { formatDayAndClock } from '#ui/base/common/times.ts'
import type { InteractionEntry } from '../store/types.ts'

/** Who answered and when. */
export function bylineOf({ actor_name, accepted_at }: InteractionResponse): string {
  return [actor_name ?? 'Someone', formatDayAndClock(accepted_at)].filter(Boolean).join(', ')
}

const deliveryNotes: Readonly<Record<Interaction['delivery']['status'], string | null>> = {
  none: null,
  pending: 'Sending to orlet…',
  accepted: 'Sent to orlet',
  uncertain: 'Delivery to orlet is unconfirmed',
  blocked: 'orlet cannot continue in this conversation',
}

/** How far the answer has come. `purpose` tells what the agent does with it. */
export function deliveryNoteOf({ delivery }: Pick<Interaction, 'delivery'>, purpose = ''): string | null {
  const note = deliveryNotes[delivery.status]
  return delivery.status === 'accepted' ? note + purpose : note
}

/** Which decision would be sent again, by the name of its button. After a new start, nobody remembers. */
export function chosenNote(
  { answer }: Pick<InteractionEntry, 'answer'>,
  { confirm, decline = 'Decline', cancel = 'Cancel' }: { confirm: string; decline?: string; cancel?: string },
): string {
  return `You chose “${!answer ? cancel : answer.confirmed ? confirm : decline}”.`
}

export function joinDetails(details: readonly (string | null | false | undefined)[]): string {
  return details.filter(Boolean).join(' · ')
}
