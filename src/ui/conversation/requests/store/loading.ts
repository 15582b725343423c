import { isNetworkFailure } from '#bridge/wire.ts'
import { errorText, isApiStatus, TavApiError } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import type { Clock } from '#shared/clock.ts'
import { parseInteraction } from '#shared/records/interaction.ts'
import type { RequestsApi } from './requests-api.ts'
import type { RequestState } from './state.ts'

const batchSize = 50
const highestBackoff = 6
const longestDelay = 60_000

export interface RequestLoading {
  load(requestIds: Iterable<string>): Promise<void>
  /** Reads the offers, then these requests, or those that can still change. */
  poll(requestIds?: Iterable<string>): Promise<void>
  /** Plans the next poll, if anything can still change. */
  schedule(): void
  /** The requests of the messages. Offers are followed besides. */
  track(requestIds: readonly string[]): void
  stop(): void
  start(): void
}

interface Options {
  readonly pollInterval: number
  readonly clock: Clock
  readonly findsOffers: boolean
}

/** The service could not be asked, or asks for patience. */
function isPassing(error: unknown): boolean {
  return !(error instanceof TavApiError) || [408, 429].includes(error.status) || error.status >= 500
}

export function createRequestLoading(
  state: RequestState,
  api: RequestsApi,
  { pollInterval, clock, findsOffers }: Options,
): RequestLoading {
  const queue = new Set<string>()
  let named: readonly string[] = []
  /** Ends with the screen that shows the conversation, or when nobody sees it. */
  let run: AbortController | null = null
  let loading: Promise<void> | null = null
  let readingOffers: Promise<void> | null = null
  let offersBackoff = 0
  let cancelTimer: (() => void) | null = null
  let stopWatchingLine: (() => void) | null = null
  let polledAt = -Infinity

  const stopTimer = () => {
    cancelTimer?.()
    cancelTimer = null
  }

  const canChange = (id: string): boolean => {
    const { backoff, hasFailed } = state.factsOf(id)
    if (hasFailed) return false
    const { interaction, pending, uncertain, isStale } = state.entryOf(id)
    return (
      backoff > 0 ||
      pending ||
      uncertain ||
      isStale ||
      interaction?.status === 'awaiting_input' ||
      interaction?.status === 'processing' ||
      interaction?.delivery.status === 'pending' ||
      interaction?.delivery.status === 'uncertain'
    )
  }
  const changeable = () => [...state.tracked].filter(canChange)

  const failed = (id: string, error: unknown, sequence: number, mayPass = isPassing(error)) => {
    const facts = state.factsOf(id)
    if (sequence < facts.sequence || state.busy.has(id)) return
    facts.sequence = sequence
    if (mayPass) facts.backoff = Math.min(highestBackoff, facts.backoff + 1)
    else Object.assign(facts, { backoff: 0, hasFailed: true, interaction: null, raw: undefined })
    // What was read before can still be answered. The service refuses what is out of date.
    if (mayPass && facts.interaction) return
    facts.keepsError = false
    state.patch(id, { interaction: null, error: errorText(error, 'Could not load interaction.') })
  }

  const take = (id: string, raw: unknown, sequence: number) => {
    if (state.busy.has(id)) return
    try {
      state.apply(id, raw, sequence)
    } catch (error) {
      // A record that cannot be used takes nothing away from the one before it.
      failed(id, error, sequence, state.factsOf(id).interaction !== null)
    }
  }

  const readSingly = async (id: string, signal: AbortSignal) => {
    if (!state.tracked.has(id) || state.busy.has(id)) return
    const sequence = state.nextSequence()
    try {
      const raw = await api.read(id, signal)
      if (!signal.aborted) take(id, raw, sequence)
    } catch (error) {
      if (!signal.aborted) failed(id, error, sequence)
    }
  }

  const readBatch = async (ids: readonly string[], signal: AbortSignal) => {
    const sequence = state.nextSequence()
    try {
      const records = await api.batch(ids, signal)
      if (signal.aborted) return
      const byId = new Map(records.filter(isObject).map((record) => [record.id, record]))
      const missing = new TavApiError('Interaction not found.', { status: 404 })
      state.together(() => {
        for (const id of ids) {
          if (byId.has(id)) take(id, byId.get(id), sequence)
          else failed(id, missing, sequence)
        }
      })
    } catch (error) {
      if (signal.aborted) return
      // One that is gone must not hide the others.
      if (isApiStatus(error, 404) && ids.length > 1) await Promise.all(ids.map((id) => readSingly(id, signal)))
      else state.together(() => ids.forEach((id) => failed(id, error, sequence)))
    }
  }

  const emptyQueue = async (signal: AbortSignal) => {
    while (queue.size > 0 && !signal.aborted) {
      const ids = [...queue].filter((id) => state.tracked.has(id) && !state.busy.has(id)).slice(0, batchSize)
      if (ids.length === 0) return queue.clear()
      for (const id of ids) queue.delete(id)
      state.together(() => {
        for (const id of ids) {
          const { interaction, error } = state.entryOf(id)
          if (!interaction && error === null) state.patch(id, { loading: true })
        }
      })
      await readBatch(ids, signal)
      if (!signal.aborted) state.together(() => ids.forEach((id) => state.patch(id, { loading: false })))
    }
  }

  const readOffers = async (signal: AbortSignal): Promise<void> => {
    const sequence = state.nextSequence()
    try {
      const records = await api.batch(undefined, signal)
      if (signal.aborted) return
      if (records.length > batchSize) throw new Error('Unsupported skill offers.')
      const offers = records.map((raw) => {
        const known = isObject(raw) && typeof raw.id === 'string' ? state.factsOf(raw.id) : null
        const offer =
          known?.interaction && known.interaction.kind === 'skill_install' ? known.interaction : parseInteraction(raw)
        if (
          offer?.kind !== 'skill_install' ||
          !offer.payload.shared_by ||
          offer.conversation_id !== state.conversationId
        )
          throw new Error('Unsupported skill offer.')
        return { id: offer.id, raw }
      })
      const ids = [...new Set(offers.map(({ id }) => id))]
      state.tracked.clear()
      for (const id of [...named, ...ids]) state.tracked.add(id)
      state.together(() => offers.forEach(({ id, raw }) => take(id, raw, sequence)))
      offersBackoff = 0
      state.setOffers({ sharedOfferIds: ids, sharedOffersError: null })
    } catch (error) {
      if (signal.aborted) return
      offersBackoff = Math.min(highestBackoff, offersBackoff + 1)
      // That the agent cannot be reached is told once, above the conversation.
      if (isNetworkFailure(error) || isApiStatus(error, 503)) return
      state.setOffers({ sharedOffersError: errorText(error, 'Could not load shared skills.') })
    }
  }

  const refreshOffers = (signal: AbortSignal) => {
    if (!findsOffers || readingOffers) return
    const own = readOffers(signal).finally(() => {
      if (readingOffers !== own) return
      readingOffers = null
      loadingApi.schedule()
    })
    readingOffers = own
  }

  const loadingApi: RequestLoading = {
    async load(ids) {
      if (!run) return
      for (const id of ids) if (state.tracked.has(id) && !state.busy.has(id)) queue.add(id)
      if (queue.size > 0 && !loading) {
        stopTimer()
        const { signal } = run
        const own = emptyQueue(signal).finally(() => {
          if (loading !== own) return
          loading = null
          loadingApi.schedule()
        })
        loading = own
      }
      if (loading) await loading
      else loadingApi.schedule()
    },
    async poll(ids) {
      if (!run) return
      polledAt = clock.now()
      stopTimer()
      refreshOffers(run.signal)
      // The offers come with their records.
      const offers = state.getSnapshot().sharedOfferIds
      await loadingApi.load([...(ids ?? changeable())].filter((id) => !offers.includes(id)))
    },
    schedule() {
      stopTimer()
      const waiting = changeable()
      if (!run || loading || readingOffers || (waiting.length === 0 && !findsOffers)) return
      const level = Math.max(offersBackoff, ...waiting.map((id) => state.factsOf(id).backoff))
      cancelTimer = clock.after(Math.min(longestDelay, pollInterval * 2 ** level), () => void loadingApi.poll())
    },
    track(ids) {
      named = ids
      const next = new Set([...ids, ...state.getSnapshot().sharedOfferIds])
      const added = [...next].filter((id) => !state.tracked.has(id))
      if (added.length === 0 && next.size === state.tracked.size) return
      state.tracked.clear()
      for (const id of next) state.tracked.add(id)
      state.together(() => added.forEach((id) => state.patch(id, {})))
      void loadingApi.load(added)
    },
    stop() {
      run?.abort()
      run = null
      stopWatchingLine?.()
      loading = null
      readingOffers = null
      queue.clear()
      stopTimer()
      state.together(() => {
        for (const id of state.getSnapshot().entries.keys()) state.patch(id, { loading: false })
      })
    },
    start() {
      if (run) return
      run = new AbortController()
      stopWatchingLine = api.onLineBack(() => {
        if (clock.now() - polledAt >= pollInterval) void loadingApi.poll()
      })
      void loadingApi.poll(state.tracked)
    },
  }
  return loadingApi
}
