import { isBlankPageUrl, parseWebAddress } from '#shared/web-address.ts'
import type { RemoteBrowserTab } from '#ui/state/cache/rows.ts'
import type { BrowserTarget, RemoteBrowserSnapshot } from '../remote-browser/client/snapshot.ts'

/** How the computer is shown. Null: nobody has chosen yet. `desktop-only`: its browser cannot be shown by itself. */
export type RemoteView = 'browser' | 'desktop' | 'desktop-only' | null

export const isDesktopView = (view: RemoteView): boolean => view === 'desktop' || view === 'desktop-only'

export interface PaneTab {
  readonly id: string
  readonly title: string
  readonly location: 'local' | 'terminal' | 'remote'
  /** It cannot be closed now. */
  readonly closeDisabled?: boolean
}

/** Stands for the computer while it has no tabs to show. */
export const remotePlaceholder = 'remote'
const remoteHead = 'remote:'

export const remoteTabId = (targetId: string) => `${remoteHead}${targetId}`
export const isRemoteTab = (id: string) => id.startsWith(remoteHead)
export const isRemotePart = (id: string) => id === remotePlaceholder || isRemoteTab(id)
export const targetIdOf = (id: string) => id.slice(remoteHead.length)

const maxTitleLength = 240

export function savedRemoteTab({ targetId, title, url }: BrowserTarget): RemoteBrowserTab {
  if (isBlankPageUrl(url)) return { targetId, title: 'New tab' }
  const ownTitle = title === url ? '' : title.trim().slice(0, maxTitleLength)
  return { targetId, title: ownTitle || parseWebAddress(url)?.host || 'Remote tab' }
}

export interface RemotePart {
  readonly view: RemoteView
  /** The service refused the person control of the computer. */
  readonly isDenied: boolean
  /** Tabs of an earlier connection; none for people who may not control the computer. */
  readonly cached: readonly RemoteBrowserTab[]
  readonly browser: Pick<RemoteBrowserSnapshot, 'status' | 'tabs' | 'activeId'> | null
}

const isReady = ({ browser }: RemotePart) => browser?.status === 'ready'

/** The tabs of the remote browser, or the one that stands for the computer. */
export function remoteTabs(part: RemotePart): PaneTab[] {
  const { view, isDenied, cached, browser } = part
  const titles = new Map<string, string>()
  if (!isDesktopView(view) && !isDenied) {
    const known = isReady(part) ? [] : cached
    for (const { targetId, title } of [...known, ...(browser?.tabs ?? []).map(savedRemoteTab)]) {
      if (!titles.has(targetId)) titles.set(targetId, title)
    }
  }
  if (titles.size === 0) {
    const title = isDesktopView(view) ? 'Full desktop' : isReady(part) ? 'New tab' : 'Remote browser'
    return [{ id: remotePlaceholder, title, location: 'remote' }]
  }
  return [...titles].map(([targetId, title]) => ({
    id: remoteTabId(targetId),
    title,
    location: 'remote',
    closeDisabled: !isReady(part),
  }))
}

/** Known tabs keep their places, also those of the remote browser that are out of sight for a while. */
export function orderTabs(order: readonly string[], tabs: readonly PaneTab[], part: RemotePart): readonly string[] {
  const existing = new Set(tabs.map(({ id }) => id))
  const isAway = !isReady(part) || isDesktopView(part.view)
  const kept = order.filter((id) => existing.has(id) || (isAway && isRemoteTab(id)))
  const added = tabs.filter(({ id }) => !kept.includes(id)).map(({ id }) => id)
  const isSame = added.length === 0 && kept.length === order.length
  return isSame ? order : [...kept, ...added]
}

export const tabsInOrder = (order: readonly string[], tabs: readonly PaneTab[]): PaneTab[] =>
  order.flatMap((id) => tabs.find((tab) => tab.id === id) ?? [])

/** Which tab looks selected. Within the remote browser that follows the browser: the agent may open a tab too. */
export function shownTabId(selected: string, tabs: readonly PaneTab[], part: RemotePart): string {
  if (!isRemotePart(selected)) return selected
  const remote = tabs.filter(({ id }) => isRemoteTab(id))
  const activeId = part.browser?.activeId
  const wanted = isRemoteTab(selected) ? selected : activeId && remoteTabId(activeId)
  return remote.find(({ id }) => id === wanted)?.id ?? remote[0]?.id ?? remotePlaceholder
}

/** Who takes the place of a tab that closes. */
export function neighbourOf(tabs: readonly PaneTab[], id: string): string | null {
  const place = tabs.findIndex((tab) => tab.id === id)
  return (tabs[place + 1] ?? tabs[place - 1])?.id ?? null
}
