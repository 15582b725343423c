import type { ControllerState } from './state.ts'

/** Takes the cache from the workspace. Settles when it is closed, as are all that were detached before. */
export function detachCache(state: ControllerState): Promise<void> {
  const { cache, sync, retired } = state
  state.cache = null
  state.sync = null
  const stopped = sync?.stop()
  state.retired = (async () => {
    await retired
    await stopped
    await cache?.dispose().catch((error: unknown) => console.warn('The local cache did not close properly', error))
  })()
  return state.retired
}
