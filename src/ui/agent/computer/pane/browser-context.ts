import { normalizeWebUrl } from '#shared/web-address.ts'
import type { BrowserContext, BrowserContextTab } from '#ui/state/delivery/types.ts'
import type { RemoteBrowserSnapshot } from '../remote-browser/client/snapshot.ts'
import { isDesktopView, isRemotePart, type PaneTab, remoteTabId, type RemoteView, targetIdOf } from './tab-list.ts'

export interface ContextPage {
  readonly url: string
  readonly title: string
}

const maxUrlLength = 512
const maxTitleLength = 120
const maxTabs = 8
const plainHost = /^(?:[\w.-]+|\[[0-9a-f:.]+\])$/i
const targetIdPattern = /^[\w-]{1,64}$/
// eslint-disable-next-line no-control-regex
const controlCharacters = /[\u0000-\u001f\u007f-\u009f]/g

/** Without its query, which may hold what is nobody's business. */
function shortAddress(address: string): string | undefined {
  const { origin, pathname, hostname } = new URL(address)
  if (!plainHost.test(hostname)) return undefined
  const path = pathname.replaceAll(/[[\]|]|%(?![0-9a-f]{2})/gi, encodeURIComponent)
  const short = `${origin}${path}`
  return short.length <= maxUrlLength ? short : undefined
}

/** What the agent is told of one tab. */
export function browserContextTab(
  location: BrowserContextTab['location'],
  page: ContextPage | null,
  targetId?: string,
): BrowserContextTab {
  const address = page && normalizeWebUrl(page.url)
  const url = address ? shortAddress(address) : undefined
  const ownTitle = address && page.title !== page.url ? page.title.replaceAll(controlCharacters, ' ').trim() : ''
  const title = Array.from(ownTitle).slice(0, maxTitleLength).join('')
  const isNew = !page?.url || page.url === 'about:blank'
  return {
    location,
    title: title || (isNew ? 'New tab' : 'Browser tab'),
    ...(url !== undefined && { url }),
    ...(location === 'remote' && targetId && targetIdPattern.test(targetId) && { target_id: targetId }),
  }
}

export interface ContextSource {
  /** What the person has selected. */
  readonly selected: string
  readonly view: RemoteView
  /** As they stand in the strip. */
  readonly tabs: readonly PaneTab[]
  readonly browser: RemoteBrowserSnapshot | null
  /** On this computer, by the id of their tab. */
  readonly localPages: ReadonlyMap<string, ContextPage | null>
}

/** What the person looks at, for the message that they send. */
export function browserContextOf({ selected, view, tabs, browser, localPages }: ContextSource): BrowserContext {
  const shownView = !isRemotePart(selected) ? 'local' : isDesktopView(view) ? 'desktop' : 'remote'
  const live = browser?.status === 'ready' ? browser : null
  const activeId = live?.activeId ?? null
  const active = live?.tabs.find(({ targetId }) => targetId === activeId)
  const url = (live?.pageReady && live.url) || active?.url
  const page = active && url ? { url, title: active.url === url ? active.title : '' } : null
  const localPage = localPages.get(selected)
  const others = tabs.flatMap(({ id, location }) => {
    if (location === 'local') return id === selected ? [] : [browserContextTab('local', localPages.get(id) ?? null)]
    const target = live?.tabs.find(({ targetId }) => targetId === targetIdOf(id))
    const isActive = shownView !== 'local' && activeId !== null && id === remoteTabId(activeId)
    return target && !isActive ? [browserContextTab('remote', target)] : []
  })
  return {
    view: shownView,
    ...(shownView === 'remote' && page && { active_tab: browserContextTab('remote', page, activeId ?? undefined) }),
    ...(localPage !== undefined && { active_tab: browserContextTab('local', localPage) }),
    tabs: others.slice(0, maxTabs),
  }
}
