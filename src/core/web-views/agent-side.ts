import { pause } from '#shared/clock.ts'
import { addressOf, type BrowserViewEntry, isLoading } from './entry.ts'
import { capturePage, type PageCapture } from './capture.ts'
import { checkedUrl, type ViewNavigation } from './navigation.ts'

export interface AgentTab {
  readonly tab_id: string
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly visible: boolean
}

/** What agents do in the pages that the person has open, but for those of Local conversations. */
export interface AgentSide {
  tabs(): AgentTab[]
  /** The tab that the person sees. */
  visible(): string | null
  navigate(tabId: string, url: string): void
  command(tabId: string, command: 'back' | 'reload'): void
  /** Waits until the tab has loaded. Null when there is none at the end. */
  settle(tabId: string, timeoutMs: number): Promise<AgentTab | null>
  capture(tabId: string): Promise<PageCapture>
  closeTab(tabId: string): void
}

export interface AgentSideCollaborators {
  readonly navigation: ViewNavigation
  isSignedIn(): boolean
  /** In the order in which they were opened. */
  entries(): Iterable<BrowserViewEntry>
  isCurrent(entry: BrowserViewEntry): boolean
  visibleId(): string | null
  destroy(entry: BrowserViewEntry): void
}

const settlePauseMs = 100

export function createAgentSide(collaborators: AgentSideCollaborators): AgentSide {
  const { navigation, isSignedIn, entries, isCurrent, visibleId, destroy } = collaborators
  const own = () => [...entries()].filter((entry) => !entry.local && isCurrent(entry))

  function find(tabId: string): BrowserViewEntry {
    if (!isSignedIn()) throw new Error('Sign in to Quillmar Desktop')
    const entry = own().find(({ id }) => id === tabId)
    if (!entry) throw new Error('That tab is closed')
    return entry
  }
  const tabOf = (entry: BrowserViewEntry): AgentTab => {
    const { address, title } = entry.view.state()
    return {
      tab_id: entry.id,
      url: addressOf(entry) ?? address,
      title,
      loading: isLoading(entry),
      visible: entry.id === visibleId(),
    }
  }

  return {
    tabs: () => own().map(tabOf),
    visible: () => own().find(({ id }) => id === visibleId())?.id ?? null,
    navigate: (tabId, url) => navigation.load(find(tabId), checkedUrl(url)),
    command(tabId, command) {
      const entry = find(tabId)
      entry.intent++
      if (command === 'reload') entry.view.reload()
      else entry.view.go(-1)
    },
    async settle(tabId, timeoutMs) {
      const limit = performance.now() + timeoutMs
      for (;;) {
        const entry = own().find(({ id }) => id === tabId)
        const isLate = performance.now() >= limit
        if (entry && (isLate || !isLoading(entry))) return tabOf(entry)
        if (isLate) return null
        await pause(settlePauseMs)
      }
    },
    capture: async (tabId) => capturePage(find(tabId).view),
    closeTab: (tabId) => destroy(find(tabId)),
  }
}
