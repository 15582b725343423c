import type { InteractionKind } from '#shared/records/interaction-kinds.ts'

/** What an agent asks in the demo. The service adds ids, state and times. */
export interface DemoRequest {
  readonly kind: InteractionKind
  /** What the message says until the card is there. */
  readonly summary: string
  readonly payload: { readonly title: string; readonly description: string; readonly [member: string]: unknown }
  readonly capabilities?: Readonly<Record<string, boolean>>
  /** It is over: with an answer, or with none. */
  readonly answer?: Readonly<Record<string, unknown>>
  readonly status?: 'expired' | 'cancelled'
}

export const minutesAgo = (minutes: number) =>
  new Date(Date.now() - minutes * 60_000).toISOString().replace(/\.\d+Z$/, 'Z')
