import {
  lazy,
  type ReactNode,
  Suspense,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { afterFirstFrame } from '#ui/base/common/late-code.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { RequestHost } from '#ui/conversation/requests/request-host.tsx'
import { InteractionCardSlot, renderPastRequest } from '#ui/conversation/requests/request-slot.tsx'
import { authorizeConnection } from '#ui/conversation/requests/store/authorize-connection.ts'
import { interactionIdsOf } from '#ui/conversation/requests/store/follow-conversation.ts'
import type { InteractionStore } from '#ui/conversation/requests/store/types.ts'
import type { RequestPlace, RowOptions } from '#ui/conversation/transcript/view/transcript-context.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { ConversationClient, PresentedMessage } from '#ui/state/conversation/types.ts'
import type { ConversationSelection } from './message-image-fetchers.ts'

const OstrelRunCard = lazy(async () => ({ default: (await import('./ostrel-run-card.tsx')).OstrelRunCard }))

type OpenStore = typeof import('#ui/conversation/requests/store/open-store.ts').openInteractionStore

/** Once it is loaded, the next conversation shows its requests in its first frame. */
let loadedOpenStore: OpenStore | null = null

const loadOpenStore = async (): Promise<OpenStore> => {
  const { openInteractionStore } = await import('#ui/conversation/requests/store/open-store.ts')
  loadedOpenStore = openInteractionStore
  return openInteractionStore
}

interface Owner extends ConversationSelection {
  readonly viewerId: string
  readonly membershipId: string | null
  /** Takes the person to the composer. */
  readonly writeMessage: (() => void) | undefined
}

export interface ConversationRequests {
  /** Null until the code behind it is there. */
  readonly store: InteractionStore | null
  /** Earlier answers cannot be read, so that nothing can be answered. */
  readonly hasFailed: boolean
  /** Draws a request in the transcript. It stays the same, since all rows render when it changes. */
  readonly render: (place: RequestPlace) => ReactNode
}

/** What the agent asks in a conversation, kept up to date while that is shown. */
export function useConversationRequests(
  api: ApiClient,
  data: WorkspaceCache,
  conversation: ConversationClient,
  { organizationId, agentId, conversationId, viewerId, membershipId, writeMessage }: Owner,
): ConversationRequests {
  const [shared] = useState(() => createSnapshotStore<InteractionStore | null>(null))
  const [failed] = useState(() => createSnapshotStore(false))
  const [openStore, setOpenStore] = useState<OpenStore | null>(() => loadedOpenStore)
  const store = useSyncExternalStore(shared.subscribe, shared.getSnapshot)
  const hasFailed = useSyncExternalStore(failed.subscribe, failed.getSnapshot)

  useEffect(() => {
    if (openStore) return
    afterFirstFrame(() =>
      loadOpenStore().then(
        (loaded) => setOpenStore(() => loaded),
        (error: unknown) => {
          console.error('Requests cannot be answered', error)
          failed.set(true)
        },
      ),
    )
  }, [openStore, failed])

  useLayoutEffect(() => {
    if (!openStore) return
    const selection = { organizationId, agentId, conversationId }
    try {
      const opened = openStore(api.interactions, { selection, viewerId, membershipId }, conversation, data.queryClient)
      shared.set(opened.store)
      failed.set(false)
      return opened.close
    } catch (error) {
      console.error('Earlier answers cannot be read', error)
      failed.set(true)
    }
  }, [
    openStore,
    api,
    data,
    conversation,
    shared,
    failed,
    organizationId,
    agentId,
    conversationId,
    viewerId,
    membershipId,
  ])

  const render = useMemo(() => {
    const host: RequestHost = {
      store: shared,
      authorizeConnection: (getAddress) => authorizeConnection(pageBridge, { organizationId, viewerId }, getAddress),
      writeMessage,
      data,
      renderOstrelRun: ({ project_id, run_id }, onOpenLink) => (
        <Suspense>
          <OstrelRunCard
            api={api}
            organizationId={organizationId}
            projectId={project_id}
            runId={run_id}
            onOpenLink={onOpenLink}
          />
        </Suspense>
      ),
    }
    return (place: RequestPlace) => {
      const { part, isHistorical, onOpenLink, libraryImages } = place
      if (isHistorical) return renderPastRequest(place)
      return (
        <InteractionCardSlot
          host={host}
          requestId={part.request_id}
          summary={part.summary}
          onOpenLink={onOpenLink}
          library={libraryImages}
        />
      )
    }
  }, [api, data, shared, organizationId, viewerId, writeMessage])

  return { store, hasFailed, render }
}

const none: readonly string[] = []
const never = () => () => {}

/** Skills that other agents offer, as long as no message shows them. */
export function useSharedOffers(
  { store, render }: ConversationRequests,
  messages: readonly PresentedMessage[],
  options: Pick<RowOptions, 'onOpenLink' | 'libraryImages'>,
): { readonly cards: ReactNode; readonly hasFailed: boolean } {
  const subscribe = store?.subscribe ?? never
  const offered = useSyncExternalStore(subscribe, () => store?.getSnapshot().sharedOfferIds ?? none)
  const hasFailed = useSyncExternalStore(subscribe, () => Boolean(store?.getSnapshot().sharedOffersError))
  if (offered.length === 0) return { cards: null, hasFailed }
  const shown = new Set(messages.flatMap(interactionIdsOf))
  const pending = offered.filter((id) => !shown.has(id))
  const cards = pending.length > 0 && (
    <div className="grid gap-3">
      {pending.map((id) => (
        <div key={id}>
          {render({
            ...options,
            part: {
              id,
              type: 'interaction',
              request_id: id,
              kind: 'skill_install',
              schema_version: 1,
              summary: 'Shared skills',
            },
          })}
        </div>
      ))}
    </div>
  )
  return { cards, hasFailed }
}
