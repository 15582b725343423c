import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { SnapshotStore } from '#shared/snapshot-store.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import type { MentionRecord } from './mention-mark.tsx'
import { createMentionRestorer } from './restore-mentions.ts'
import { createSuggestionCache } from './suggestion-cache.ts'

export type KnownMentionsStore = SnapshotStore<ReadonlyMap<string, MentionRecord>>

/** The suggestions of one command scope. Whoever they name becomes known, so that the text can show them as chips. */
export function useSuggestions({
  commandScope,
  codex,
  known,
}: {
  commandScope: string | undefined
  codex: boolean
  known: KnownMentionsStore
}) {
  const { cache, restorer } = useMemo(() => {
    const onLoaded = (suggestions: readonly ComposerSuggestion[]) => {
      const records = suggestions.flatMap(({ agent, integration }) => agent ?? integration ?? [])
      if (records.length === 0) return
      known.set(new Map([...known.getSnapshot(), ...records.map((record) => [record.slug, record] as const)]))
    }
    return {
      cache: createSuggestionCache({ onLoaded, typingPauseMs: codex ? 0 : 150 }),
      restorer: createMentionRestorer({ onLoaded, isKnown: (slug) => known.getSnapshot().has(slug) }),
    }
    // oxlint-disable-next-line react/exhaustive-deps -- another scope begins with nothing
  }, [commandScope, codex, known])

  useEffect(
    () => () => {
      cache.stop()
      restorer.stop()
    },
    [cache, restorer],
  )

  return { cache, restorer, lines: useSyncExternalStore(cache.subscribe, cache.getSnapshot) }
}
