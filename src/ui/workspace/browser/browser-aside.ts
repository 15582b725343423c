import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { BrowserContext } from '#ui/state/delivery/types.ts'
import type { ConversationBrowserHandle } from '#ui/agent/computer/pane/conversation-browser.tsx'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { browserScopeKey } from '../scope.ts'
import type { SidePanel } from '../side-panel/side-panel.ts'

/** What is open beside a conversation. */
export interface BrowserOpening {
  /** The conversation, by its `browserScopeKey`. */
  readonly scope: string
  /** Another one each time that the browser is opened anew. */
  readonly id: string
  readonly isHidden: boolean
  readonly isExpanded: boolean
}

/** Who wanted it. */
type Source = 'button' | 'agent'

/** The browser beside the conversation. It and the side panel take turns. */
export interface BrowserAside extends ReadableStore<BrowserOpening | null> {
  /** What is mounted in it. */
  readonly pane: { current: ConversationBrowserHandle | null }
  open(source: Source): void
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
  sidePanel: Pick<SidePanel, 'close'>,
): BrowserAside {
  const store = createSnapshotStore<BrowserOpening | null>(null)
  const pane: BrowserAside['pane'] = { current: null }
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

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    pane,
    open(source) {
      const scope = browserScopeKey(workspace.getShellSnapshot())
      if (scope === null) return
      const opening = store.getSnapshot()
      if (opening?.scope === scope && !opening.isHidden) return
      report(source)
      sidePanel.close()
      if (opening?.scope === scope) change({ isHidden: false })
      else store.set({ scope, id: crypto.randomUUID(), isHidden: false, isExpanded: false })
    },
    hide: () => change({ isHidden: true, isExpanded: false }),
    close: () => store.set(null),
    toggleExpansion: () => change({ isExpanded: !store.getSnapshot()?.isExpanded }),
    context() {
      const opening = store.getSnapshot()
      const isSeen = opening?.isHidden === false && opening.scope === browserScopeKey(workspace.getShellSnapshot())
      return isSeen ? (pane.current?.context() ?? null) : null
    },
  }
}
