import type { InteractionKind } from '#shared/records/interaction-kinds.ts'
import type { Interaction } from '#shared/records/interaction.ts'
import type { KeptValues } from '#ui/base/common/kept-state.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { RequestStanding } from '../standing.ts'
import type { Decision, InteractionEntry } from '../store/types.ts'

/** What a card can do about its request. It stays the same for as long as the card is there. */
export interface RequestActions {
  decide(decision: Decision): Promise<void>
  retry(): Promise<void>
  refresh(): Promise<void>
  /** Opens the page where the person signs in to the app. */
  signIn(): Promise<void>
  /** The person wants to answer in their own words. */
  writeMessage(): void
  /** The person goes on, so that what went wrong before need not be said any more. */
  dismissError(): void
  /** What the person has begun, until the request is over. It outlives the window. */
  readonly kept: KeptValues
}

export interface RequestCardProps<Kind extends InteractionKind = InteractionKind> {
  readonly interaction: Extract<Interaction, { kind: Kind }>
  readonly entry: InteractionEntry
  readonly standing: RequestStanding
  readonly actions: RequestActions
  readonly onOpenLink: ((url: string) => void) | undefined
  readonly library: LibraryImageSource | undefined
}
