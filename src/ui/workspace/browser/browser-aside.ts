import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { BrowserContext } from '#ui/state/delivery/types.ts'
import type { ConversationBrowserHandle } from '#ui/agent/computer/pane/conversation-browser.tsx'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { browserScopeKey, sessionKey, shownLocalAgentId } from '../scope.ts'
import type { SidePanel } from '../side-panel/side-panel.ts'

/** What is open beside a conversation. */
export interface BrowserOpening {
  /** The conversation, by its `browserScopeKey`. */
  readonly scope: string
  readonly agentId: string
  /** Beside an agent of this computer: the conversation whose agent may read and drive its pages, if it can. */
  readonly local: { readonly threadId: string | null } | null
  /** The sign-in that it belongs to, by its `sessionKey`. */
  readonly session: string
  /** Another one each time that the browser is opened anew. */
  readonly id: string
  /** What the pane opened with. */
  readonly initial: BrowserWish
  readonly isHidden: boolean
  readonly isExpanded: boolean
}

/** A page on this computer, the agent's computer, or a shell there. */
export interface BrowserWish {
  readonly location: 'local' | 'remote' | 'terminal'
  readonly url?: string
  readonly tabId?: string
}

/** Who wanted it. */
type Source = 'button' | 'agent' | 'link'

/** The browser beside the conversation. It and the side panel take turns. */
export interface BrowserAside extends ReadableStore<BrowserOpening | null> {
  /** For what is mounted in it, as a `ref`. */
  attach(pane: ConversationBrowserHandle | null): void
  open(source: Source, wish?: BrowserWish, localThreadId?: string | null): void
  closeLocal(tabId: string): void
  /** Keeps what is open in it. */
  hide(): void
  close(): void
  toggleExpansion(): void
  /** What the person looks at there, for a message; null while there is nothing to see. */
  context(): BrowserContext | null
}

export function createBrowserAside(
  workspace: Pick<WorkspaceController, 'getShellSnapshot'>,
  api: Pick<ApiClient, 'conversations'>,
  sidePanel: Pick<SidePanel, 'giveWay'>,
): BrowserAside {
  const store = createSnapshotStore<BrowserOpening | null>(null)
  let pane: ConversationBrowserHandle | null = null
  /** What was wanted before the pane stood. */
  let wishes: BrowserWish[] = []
  const change = (next: Partial<BrowserOpening>) => {
    const opening = store.getSnapshot()
    if (opening) store.set({ ...opening, ...next })
  }

  function report(source: Source): void {
    const { organizationId, page } = workspace.getShellSnapshot()
    const agentId = page?.selected_agent?.id
    if (organizationId === null || agentId === undefined) return
    const body = { surface: 'desktop', source }
    // Only a count: nothing is lost when it does not arrive.
    api.conversations.browserOpened({ organizationId, agentId, key: crypto.randomUUID(), body }).catch(() => undefined)
  }

  function fulfil({ location, url, tabId }: BrowserWish): void {
    if (location === 'remote') pane?.showRemote()
    else if (location === 'terminal') pane?.openTerminal()
    else if (url !== undefined) pane?.openLocal(url, tabId)
  }
  /** Without anybody to take it, it waits for the pane. */
  function pass(wish: BrowserWish): void {
    if (pane) fulfil(wish)
    else wishes.push(wish)
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    attach(next) {
      pane = next
      if (!pane) return
      const waiting = wishes
      wishes = []
      waiting.forEach(fulfil)
    },
    open(source, wish = { location: 'local' }, localThreadId = null) {
      const snapshot = workspace.getShellSnapshot()
      const scope = browserScopeKey(snapshot)
      const session = sessionKey(snapshot)
      const localAgentId = shownLocalAgentId(snapshot)
      const agentId = localAgentId ?? snapshot.page?.selected_agent?.id
      if (scope === null || session === null || agentId === undefined) return
      const isOurs = () => {
        const opening = store.getSnapshot()
        return opening?.scope === scope && (opening.local?.threadId ?? null) === localThreadId
      }
      if (isOurs() && !store.getSnapshot()!.isHidden) return pass(wish)
      if (localAgentId === null) report(source)
      sidePanel.giveWay(() => {
        // A document may have saved its text first, and the person may have gone elsewhere meanwhile.
        if (browserScopeKey(workspace.getShellSnapshot()) !== scope) return
        // Another page may have opened it.
        if (isOurs()) {
          change({ isHidden: false })
          return pass(wish)
        }
        wishes = []
        pane = null
        store.set({
          ...{ scope, session, agentId },
          local: localAgentId === null ? null : { threadId: localThreadId },
          id: crypto.randomUUID(),
          initial: wish,
          isHidden: false,
          isExpanded: false,
        })
      })
    },
    closeLocal: (tabId) => pane?.closeLocal(tabId),
    hide: () => change({ isHidden: true, isExpanded: false }),
    close() {
      wishes = []
      store.set(null)
    },
    toggleExpansion: () => change({ isExpanded: !store.getSnapshot()?.isExpanded }),
    context() {
      const opening = store.getSnapshot()
      const isSeen = opening?.isHidden === false && opening.scope === browserScopeKey(workspace.getShellSnapshot())
      return isSeen ? (pane?.context() ?? null) : null
    },
  }
}
