import type { DevToolsCall } from '#shared/devtools/calls.ts'
import type { RemoteBrowserSnapshot } from './snapshot.ts'

/** What the parts of the client share. */
export interface ClientContext {
  readonly call: DevToolsCall
  getSnapshot(): RemoteBrowserSnapshot
  patch(change: Partial<RemoteBrowserSnapshot>): void
  /** Shows a failure; a closed client shows none. */
  report(error: unknown): void
  isClosed(): boolean
  /** Whether the person sees the browser. */
  isActive(): boolean
  readonly page: {
    /** Raised whenever another tab is selected, or none. Work that began before must stop. */
    generation: number
    /** The session of the selected tab while it is attached. */
    session: string | null
    /** Whoever uses the whole screen may have zoomed the site. Places in it are told in its own, unzoomed pixels. */
    zoom: number
  }
}

/** The page was replaced while it was asked something. What replaced it tells everything anew. */
export const isPageReplaced = (error: unknown): boolean =>
  error instanceof Error && error.message.includes('Not attached to an active page')

/** A call to the selected tab. */
export const callPage =
  ({ call, page }: ClientContext): DevToolsCall =>
  async (method, params, _, timeoutMs) => {
    if (page.session === null) throw new Error('Select a browser tab first.')
    return call(method, params, page.session, timeoutMs)
  }
