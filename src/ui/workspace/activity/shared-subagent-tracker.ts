import type { ApiClient } from '#ui/state/api/api-client.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { createSubagentTracker, type SubagentTracker } from './subagent-tracker.ts'

const shared = new WeakMap<ApiClient['workspace'], Map<string, WeakRef<SubagentTracker>>>()

/** One tracker serves every screen of a session. It reads only while somebody follows it and the page can be seen. */
export function subagentTrackerFor(
  api: ApiClient['workspace'],
  organizationId: string,
  scope: string,
): SubagentTracker {
  const trackers = shared.get(api) ?? new Map<string, WeakRef<SubagentTracker>>()
  shared.set(api, trackers)
  for (const [key, tracker] of trackers) if (!tracker.deref()) trackers.delete(key)
  const key = JSON.stringify([organizationId, scope])
  const existing = trackers.get(key)?.deref()
  if (existing) return existing
  const tracker = followedOnly(createSubagentTracker(api, organizationId))
  trackers.set(key, new WeakRef(tracker))
  return tracker
}

function followedOnly(tracker: SubagentTracker): SubagentTracker {
  let followers = 0
  let stopVisibility: (() => void) | null = null
  tracker.dispose()

  function start(): void {
    if (stopVisibility) return
    stopVisibility = followVisibility(tracker.setVisible)
    tracker.resume()
  }

  function stopIfUnused(): void {
    if (followers > 0) return
    stopVisibility?.()
    stopVisibility = null
    tracker.dispose()
  }

  return {
    ...tracker,
    subscribe(listener) {
      followers++
      start()
      const unsubscribe = tracker.subscribe(listener)
      return () => {
        unsubscribe()
        followers--
        // Whoever takes over in the same turn keeps it going.
        queueMicrotask(stopIfUnused)
      }
    },
  }
}

function followVisibility(report: (visible: boolean) => void): () => void {
  const read = () => report(isPageSeen())
  read()
  return onAttentionChange(read)
}
