import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import { trackConversationInteractions } from './follow-conversation.ts'
import { createInteractionStore } from './interaction-store.ts'
import { createRequestsApi } from './requests-api.ts'
import { interactionStorage, operationsKey } from './saved-operations.ts'
import type { InteractionSelection, InteractionStore } from './types.ts'

type InteractionsClient = ApiClient['interactions']

interface Held {
  readonly store: InteractionStore
  users: number
}

/**
 * A conversation that is opened again, or twice, finds its requests as it left them, and its answers still on their
 * way. Everything goes with the sign-in.
 */
const heldBySignIn = new WeakMap<object, Map<string, Held>>()
/** Of the conversations that nobody looks at, the latest are kept. */
const mostHeld = 20

export interface InteractionOwner {
  readonly selection: InteractionSelection
  readonly viewerId: string
  /** The membership under which the person takes part. */
  readonly membershipId: string | null
}

function hold(held: Map<string, Held>, key: string, client: InteractionsClient, selection: InteractionSelection): Held {
  const known = held.get(key)
  if (known) return known
  const store = createInteractionStore(createRequestsApi(client, selection), selection, {
    persistence: interactionStorage(() => globalThis.localStorage, key, selection),
    discoverSharedSkills: true,
  })
  const created = { store, users: 0 }
  held.set(key, created)
  return created
}

function forgetOldest(held: Map<string, Held>): void {
  for (const [key, { store, users }] of held) {
    if (held.size <= mostHeld) return
    if (users === 0 && store.isSettled()) held.delete(key)
  }
}

/**
 * The requests of a conversation, up to date until `close` is called. `signIn` is any object that lives as long as the
 * person is signed in. Throws when earlier answers cannot be read.
 */
export function openInteractionStore(
  client: InteractionsClient,
  { selection, viewerId, membershipId }: InteractionOwner,
  conversation: ConversationClient,
  signIn: object,
): { readonly store: InteractionStore; readonly close: () => void } {
  const held = heldBySignIn.get(signIn) ?? new Map<string, Held>()
  heldBySignIn.set(signIn, held)
  const key = operationsKey(selection, viewerId, membershipId)
  const own = hold(held, key, client, selection)
  const { store } = own
  const showAsVisible = () => store.setVisible(document.visibilityState === 'visible')
  showAsVisible()
  document.addEventListener('visibilitychange', showAsVisible)
  if (own.users++ === 0) store.resume()
  const untrack = trackConversationInteractions(store, conversation)
  return {
    store,
    close() {
      document.removeEventListener('visibilitychange', showAsVisible)
      untrack()
      if (--own.users > 0) return
      store.pause()
      held.delete(key)
      held.set(key, own)
      forgetOldest(held)
    },
  }
}
