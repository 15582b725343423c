import type { BrowserBounds, BrowserCommand, BrowserPage } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'

/** One web page in the window, as the core shows it. */
export interface NativePage {
  mount(url: string, bounds: BrowserBounds): Promise<void>
  bounds(bounds: BrowserBounds): Promise<void>
  navigate(url: string): Promise<void>
  command(command: BrowserCommand): Promise<void>
  close(): Promise<void>
  subscribe(listener: (page: BrowserPage) => void): () => void
}

export interface NativePageOptions {
  /** The tab's: a UUID. */
  readonly id: string
  /** Of the sign-in. */
  readonly generation: number
  /** A Local conversation, whose agent may read and drive the page, and the opening of its browser. */
  readonly local?: { readonly threadId: string; readonly opening: string } | undefined
}

export function openNativePage({ id, generation, local }: NativePageOptions): NativePage {
  const { browser } = pageBridge
  if (!browser) throw new Error('Web pages open only in the application')
  const view = { id, generation }
  return {
    mount: (url, bounds) =>
      browser.mount({
        ...view,
        url,
        bounds,
        ...(local && { localThreadId: local.threadId, localOpening: local.opening }),
      }),
    bounds: (bounds) => browser.bounds({ ...view, bounds }),
    navigate: (url) => browser.navigate({ ...view, url }),
    command: (command) => browser.command({ ...view, command }),
    close: () => browser.close(view),
    subscribe: (listener) =>
      browser.subscribe((state) => {
        if (state.id === id) listener(state.page)
      }),
  }
}
