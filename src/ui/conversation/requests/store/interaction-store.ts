import { buildSettings } from '#shared/build-settings.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { createRequestAnswering } from './answering.ts'
import { createRequestLoading } from './loading.ts'
import type { RequestsApi } from './requests-api.ts'
import type { OperationsSlot } from './saved-operations.ts'
import { createRequestState } from './state.ts'
import type { InteractionSelection, InteractionStore } from './types.ts'

export interface InteractionStoreOptions {
  readonly pollInterval?: number
  readonly clock?: Clock
  readonly randomKey?: () => string
  /** Without it, an answer that is lost on its way is lost with the window. */
  readonly persistence?: OperationsSlot | null
  /** Also follows the skills that other agents offer in the conversation. */
  readonly discoverSharedSkills?: boolean
}

/** What the agent asks of the person in one conversation. An answer counts once, whatever happens on its way. */
export function createInteractionStore(
  api: RequestsApi,
  { conversationId }: Pick<InteractionSelection, 'conversationId'>,
  options: InteractionStoreOptions = {},
): InteractionStore {
  if (!conversationId) throw new Error('A conversation is required.')
  const state = createRequestState(conversationId, options.persistence ?? null)
  const loading = createRequestLoading(state, api, {
    pollInterval: options.pollInterval ?? 3000,
    clock: options.clock ?? systemClock,
    findsOffers: options.discoverSharedSkills ?? false,
  })
  const answering = createRequestAnswering(state, api, loading, {
    connectHost: buildSettings.integrationConnectHost,
    randomKey: options.randomKey ?? (() => crypto.randomUUID()),
  })
  let underway = 0
  const follow = <T>(work: Promise<T>): Promise<T> => {
    underway += 1
    return work.finally(() => {
      underway -= 1
    })
  }
  let isShown = false
  let isVisible = true
  const update = () => (isShown && isVisible ? loading.start() : loading.stop())

  return {
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    track: loading.track,
    async refresh(id) {
      state.patch(id, { loading: true })
      await loading.load([id])
      state.patch(id, { loading: false })
    },
    decide: (id, decision) => follow(answering.decide(id, decision)),
    retry: (id) => follow(answering.retry(id)),
    connect: (id) => follow(answering.connect(id)),
    dismissError(id) {
      const { error, fieldErrors, isStale } = state.entryOf(id)
      if (isStale || (error === null && fieldErrors === null)) return
      state.factsOf(id).keepsError = false
      state.patch(id, { error: null, fieldErrors: null })
    },
    setVisible(next) {
      isVisible = next
      update()
    },
    pause() {
      isShown = false
      update()
    },
    resume() {
      isShown = true
      update()
    },
    isSettled: () => underway === 0,
  }
}
