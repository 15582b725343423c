import { createSlots } from '#shared/slots.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { findMentions } from './mention-text.ts'
import type { LoadSuggestions } from './suggestion-cache.ts'

/** Asks for the agents that a text mentions, when they were chosen in an earlier composer. */
export function createMentionRestorer({
  isKnown,
  onLoaded,
}: {
  isKnown: (slug: string) => boolean
  onLoaded: (suggestions: readonly ComposerSuggestion[]) => void
}) {
  const asked = new Set<string>()
  const withSlot = createSlots(4)
  let end = new AbortController()
  return {
    restore(load: LoadSuggestions, text: string, caret?: number): void {
      const { signal } = end
      for (const { slug } of findMentions(text, caret)) {
        if (isKnown(slug) || asked.has(slug)) continue
        asked.add(slug)
        withSlot(() => load(signal, 'agents', slug), signal).then(
          (suggestions) => {
            if (!signal.aborted) onLoaded(suggestions)
          },
          () => asked.delete(slug),
        )
      }
    },
    stop(): void {
      end.abort()
      end = new AbortController()
    },
  }
}
