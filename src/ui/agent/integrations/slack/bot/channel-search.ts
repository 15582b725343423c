import { errorText, TavApiError } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { SlackChannel, SlackChannelsPage } from '#ui/state/api/channel-records.ts'

export interface ChannelQuery {
  readonly q: string
  readonly cursor: string | null
  readonly refresh: boolean
}

export interface ChannelSearchState {
  /** One page. */
  readonly channels: readonly SlackChannel[]
  readonly hasMore: boolean
  readonly loading: boolean
  readonly error: string | null
}

export interface ChannelSearch extends ReadableStore<ChannelSearchState> {
  /** Waits for a pause in typing. */
  find(text: string): void
  /** Loads the first channels, unless that was done. */
  open(): void
  /** Has the service ask Slack anew. */
  refresh(): void
  more(): void
  retry(): void
  close(): void
}

const typingPause = 250
const nothing: ChannelSearchState = { channels: [], hasMore: false, loading: false, error: null }

/** How long Slack wants to be left alone. */
function waitOf(error: unknown): number | null {
  const seconds = error instanceof TavApiError && isObject(error.body) ? error.body.retry_after_seconds : null
  return Number.isInteger(seconds) && Number(seconds) >= 1 && Number(seconds) <= 3600 ? Number(seconds) : null
}

/** Looks for channels page by page. */
export function createChannelSearch(
  read: (query: ChannelQuery, signal: AbortSignal) => Promise<SlackChannelsPage>,
  clock: Clock = systemClock,
): ChannelSearch {
  const store = createSnapshotStore(nothing)
  const set = (change: Partial<ChannelSearchState>) => store.set({ ...store.getSnapshot(), ...change })
  let text = ''
  let isRefresh = false
  let cursor: string | null = null
  let next: string | null = null
  let isLoaded = false
  let waitsUntil = 0
  let request: AbortController | null = null
  let cancelTimer: (() => void) | null = null

  const isWaiting = () => clock.now() < waitsUntil

  async function load(from: string | null): Promise<void> {
    if (isWaiting()) return
    request?.abort()
    const { signal } = (request = new AbortController())
    set({ loading: true, error: null })
    const seen = new Set([from])
    cursor = from
    try {
      for (;;) {
        const page = await read({ q: text, cursor, refresh: isRefresh }, signal)
        if (signal.aborted) return
        next = page.next_cursor ?? null
        set({ channels: page.channels, hasMore: next !== null })
        if (page.channels.length > 0 || next === null) break
        if (seen.has(next)) throw new Error('Slack repeated a channel page. Refresh channels to try again.')
        seen.add(next)
        cursor = next
      }
      isLoaded = true
      set({ loading: false })
    } catch (error) {
      if (signal.aborted) return
      const seconds = waitOf(error)
      if (seconds !== null) waitsUntil = clock.now() + seconds * 1000
      const message =
        seconds === null
          ? errorText(error, 'Unable to load Slack channels. Try again.')
          : `Slack is limiting channel requests. Try again in ${seconds} seconds.`
      set({ loading: false, error: message })
    }
  }

  function stop(): void {
    cancelTimer?.()
    cancelTimer = null
    request?.abort()
    request = null
  }

  function start(search: string, refresh: boolean): void {
    stop()
    text = search
    isRefresh = refresh
    cursor = next = null
    isLoaded = false
    set({ channels: [], hasMore: false, loading: !isWaiting() })
    if (isWaiting()) return
    set({ error: null })
    if (refresh) return void load(null)
    cancelTimer = clock.after(typingPause, () => {
      cancelTimer = null
      void load(null)
    })
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    find: (search) => start(search, false),
    open() {
      if (!isLoaded && !cancelTimer && !store.getSnapshot().loading) void load(cursor)
    },
    refresh: () => start(text, true),
    more: () => void load(next),
    retry: () => void load(cursor),
    close: stop,
  }
}
