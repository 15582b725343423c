import { type ComponentType, type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'

export interface ScreenOnDemand<Props extends object = object> {
  readonly Screen: ComponentType<Props>
  /** Begins to load it, for somebody who is on the way there. */
  readonly approach: () => void
}

const loadingScreen = (
  <div role="status" className="grid flex-1 place-items-center text-fg-muted">
    Loading…
  </div>
)

/**
 * A screen that is loaded when it is first needed, and stands there at once from then on. React's own `lazy` would hold
 * it back for a moment each time that it had shown a placeholder.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  placeholder: ReactNode = loadingScreen,
): ScreenOnDemand<Props> {
  const loaded = createSnapshotStore<ComponentType<Props> | null>(null)
  const begin = async () => {
    if (!loaded.getSnapshot()) loaded.set(await load())
  }
  function Screen(props: Props) {
    const Loaded = useSyncExternalStore(loaded.subscribe, loaded.getSnapshot)
    const [failure, setFailure] = useState<{ readonly cause: unknown } | null>(null)
    useEffect(() => {
      begin().catch((cause: unknown) => setFailure({ cause }))
    }, [])
    if (failure) throw failure.cause
    return Loaded ? <Loaded {...props} /> : placeholder
  }
  return { Screen, approach: () => void begin().catch(() => undefined) }
}
