import { type Clock, pause, systemClock } from '#shared/clock.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'

export type SuggestionKind = 'agents' | 'commands'

export type LoadSuggestions = (
  signal: AbortSignal,
  kind: SuggestionKind,
  query: string,
) => Promise<readonly ComposerSuggestion[]>

export interface SuggestionLine {
  readonly query: string
  readonly status: 'loading' | 'ready' | 'failed'
  /** While they load, those of the last query that still match. */
  readonly suggestions: readonly ComposerSuggestion[]
  readonly loadedAt: number
}

type Lines = Readonly<Partial<Record<SuggestionKind, SuggestionLine>>>

export interface SuggestionCache extends ReadableStore<Lines> {
  ask(load: LoadSuggestions, kind: SuggestionKind, query: string): void
  retry(load: LoadSuggestions, kind: SuggestionKind): void
  stop(): void
}

const freshMs = 60_000
const longestQuery = 100

const stillMatches =
  (query: string) =>
  ({ name, display_name }: ComposerSuggestion) =>
    `${name}\n${display_name}`.toLowerCase().includes(query)

/** Keeps the answer to the latest query of each kind. */
export function createSuggestionCache({
  onLoaded,
  typingPauseMs,
  clock = systemClock,
}: {
  onLoaded: (suggestions: readonly ComposerSuggestion[]) => void
  /** How long a query for agents waits for the next letter. */
  typingPauseMs: number
  clock?: Clock
}): SuggestionCache {
  const lines = createSnapshotStore<Lines>({})
  const running = new Map<SuggestionKind, AbortController>()

  async function read(load: LoadSuggestions, kind: SuggestionKind, query: string, signal: AbortSignal) {
    if (kind === 'agents' && typingPauseMs > 0) await pause(typingPauseMs, signal, clock)
    const suggestions = await load(signal, kind, query)
    signal.throwIfAborted()
    onLoaded(suggestions)
    return suggestions
  }

  function start(load: LoadSuggestions, kind: SuggestionKind, query: string) {
    running.get(kind)?.abort()
    const current = new AbortController()
    running.set(kind, current)
    const set = (line: Pick<SuggestionLine, 'status' | 'suggestions'>) => {
      if (!current.signal.aborted) {
        lines.set({ ...lines.getSnapshot(), [kind]: { ...line, query, loadedAt: clock.now() } })
      }
    }
    const earlier = lines.getSnapshot()[kind]?.suggestions ?? []
    set({ status: 'loading', suggestions: earlier.filter(stillMatches(query)) })
    read(load, kind, query, current.signal).then(
      (suggestions) => set({ status: 'ready', suggestions }),
      () => set({ status: 'failed', suggestions: [] }),
    )
  }

  return {
    subscribe: lines.subscribe,
    getSnapshot: lines.getSnapshot,
    ask(load, kind, fullQuery) {
      const query = fullQuery.slice(0, longestQuery)
      const line = lines.getSnapshot()[kind]
      const isFresh = line?.query === query && (line.status === 'loading' || clock.now() - line.loadedAt < freshMs)
      if (!isFresh) start(load, kind, query)
    },
    retry(load, kind) {
      start(load, kind, lines.getSnapshot()[kind]?.query ?? '')
    },
    stop() {
      for (const current of running.values()) current.abort()
      running.clear()
      lines.set({})
    },
  }
}
