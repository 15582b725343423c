import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { RemoteBrowserTab } from '#ui/state/cache/rows.ts'
import type { RemoteBrowserClient, RemoteBrowserSnapshot } from '../remote-browser/client/snapshot.ts'
import { savedRemoteTab } from './tab-list.ts'

export interface RemoteControl {
  readonly client: RemoteBrowserClient | null
  readonly snapshot: RemoteBrowserSnapshot | null
  /** The tab that was selected last. Another connection comes back to it. */
  readonly rememberedTarget: { current: string | null }
  /** Selects the tab as soon as the browser can. */
  select(targetId: string): void
  /** Opens a tab as soon as the browser can. Calls back once the person sees it. */
  openTab(onShown: () => void): void
  /** Takes back what still waits. */
  forgetWishes(): void
  /** Takes it back, and begins with the first tab the next time. */
  forgetTab(): void
  register(client: RemoteBrowserClient, isAllowed: () => boolean): () => void
}

const noSubscription = () => () => undefined

interface Wishes {
  readonly target?: string
  readonly newTab?: () => void
}

async function openTab(browser: RemoteBrowserClient, onShown: () => void): Promise<void> {
  const opened = await browser.newTab()
  const { activeId, pageReady } = browser.getSnapshot()
  if (opened !== null && activeId === opened && pageReady) onShown()
}

/** The pane's side of the remote browser, over all its connections. */
export function useRemoteControl(onTabs: (tabs: readonly RemoteBrowserTab[]) => void): RemoteControl {
  const [client, setClient] = useState<RemoteBrowserClient | null>(null)
  const snapshot = useSyncExternalStore(client?.subscribe ?? noSubscription, () => client?.getSnapshot() ?? null)
  const rememberedTarget = useRef<string | null>(null)
  const wishes = useRef<Wishes>({})
  const latestOnTabs = useRef(onTabs)
  useEffect(() => {
    latestOnTabs.current = onTabs
  })

  const fulfil = useCallback((browser: RemoteBrowserClient) => {
    const { target, newTab } = wishes.current
    const { status, tabs, activeId } = browser.getSnapshot()
    if (status !== 'ready') return
    wishes.current = {}
    if (newTab) void openTab(browser, newTab)
    else if (target !== undefined && target !== activeId && tabs.some(({ targetId }) => targetId === target)) {
      browser.select(target)
    }
  }, [])

  const register = useCallback(
    (browser: RemoteBrowserClient, isAllowed: () => boolean) => {
      let seen: unknown = null
      const follow = () => {
        const { activeId, status, tabs } = browser.getSnapshot()
        if (activeId !== null) rememberedTarget.current = activeId
        if (status !== 'ready' || !isAllowed()) return
        if (tabs !== seen) latestOnTabs.current(tabs.map(savedRemoteTab))
        seen = tabs
        fulfil(browser)
      }
      const unsubscribe = browser.subscribe(follow)
      setClient(browser)
      return () => {
        unsubscribe()
        setClient((current) => (current === browser ? null : current))
      }
    },
    [fulfil],
  )

  const wish = (next: Wishes) => {
    wishes.current = next
    if (client) fulfil(client)
  }
  const forgetWishes = () => void (wishes.current = {})
  return {
    client,
    snapshot,
    rememberedTarget,
    register,
    select: (target) => wish({ target }),
    openTab: (newTab) => wish({ newTab }),
    forgetWishes,
    forgetTab() {
      forgetWishes()
      rememberedTarget.current = null
    },
  }
}
