import type { RelayPage, RelayView } from '#ui/state/api/relay-page.ts'

export const controlSections = [
  { view: 'agents', label: 'Participants' },
  { view: 'channels', label: 'Channels' },
  { view: 'conversations', label: 'Direct messages' },
] as const satisfies readonly { view: RelayView; label: string }[]

export type ControlSection = (typeof controlSections)[number]['view']

/** The section from which a place was opened. */
export function sectionOf(view: RelayView): ControlSection {
  if (view === 'channel' || view === 'thread') return 'channels'
  return view === 'dm' ? 'conversations' : view
}

function joined<T>(shown: readonly T[] | undefined, added: readonly T[] | undefined, keyOf: (item: T) => string) {
  if (!shown || !added) return added ?? shown
  const known = new Set(shown.map(keyOf))
  return [...shown, ...added.filter((item) => !known.has(keyOf(item)))]
}

const idOf = ({ id }: { readonly id: string }) => id

/** Joins a further part of the same list to what is shown. */
export function mergeRelayPages(shown: RelayPage | null, next: RelayPage): RelayPage {
  const isSame =
    shown &&
    shown.scope_key === next.scope_key &&
    shown.requester_id === next.requester_id &&
    shown.view === next.view &&
    shown.target === next.target
  if (!isSame) return next
  const agents = joined(shown.agents, next.agents, ({ name }) => name)
  const channels = joined(shown.channels, next.channels, idOf)
  const conversations = joined(shown.conversations, next.conversations, idOf)
  const messages = joined(shown.messages, next.messages, idOf)
  return {
    ...next,
    ...(agents && { agents }),
    ...(channels && { channels }),
    ...(conversations && { conversations }),
    ...(messages && { messages }),
  }
}
