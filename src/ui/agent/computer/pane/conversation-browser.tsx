import { type ReactNode, type Ref, useCallback, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { focusPlace } from '#ui/base/kit/core/focus-place.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import type { RemoteBrowserTab } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import type { BrowserContext } from '#ui/state/delivery/types.ts'
import { type HomeActions, LocalPage } from '../local-browser/local-page.tsx'
import { localTabTitle, newLocalTab, useLocalTabs } from '../local-browser/use-local-tabs.ts'
import { createVisitLog } from '../local-browser/visits.ts'
import type { WindowExpansion } from '../remote-browser/window-expansion.tsx'
import { AgentTerminalConnector } from '../terminal/agent-terminal.tsx'
import { browserContextOf } from './browser-context.ts'
import { BrowserHome, type Destination, type HomeTools } from './browser-home.tsx'
import { RemoteComputer, type RemoteComputerHandle } from './remote-computer.tsx'
import {
  isRemotePart,
  isRemoteTab,
  neighbourOf,
  orderTabs,
  type PaneTab,
  remotePlaceholder,
  remoteTabs,
  type RemoteView,
  shownTabId,
  tabsInOrder,
  targetIdOf,
} from './tab-list.ts'
import { BrowserTabStrip } from './tab-strip.tsx'
import { useRemoteControl } from './use-remote-control.ts'
import { useRemoteVisits, type Visit } from './use-remote-visits.ts'

export interface ConversationBrowserHandle {
  /** A page on this computer. Without an address, the tab that is open there already. */
  openLocal(url?: string, tabId?: string): void
  closeLocal(tabId: string): void
  showRemote(): void
  openTerminal(): void
  /** What the person looks at, for the message that they send. */
  context(): BrowserContext
}

export interface ConversationBrowserProps {
  ref?: Ref<ConversationBrowserHandle>
  api: WorkspaceApi
  data: WorkspaceCache
  organizationId: string
  agentId: string
  /**
   * Beside an agent of this computer, which has no computer of its own: pages here are all there is. The agent of
   * `threadId` may read and drive them for as long as this `opening` lasts.
   */
  local?: { readonly threadId: string | null; readonly opening: string } | null
  /** Of the sign-in. */
  navigationGeneration: number
  /** What it opens with: a page on this computer, the agent's computer, or a shell there. */
  initial: { readonly location: PaneTab['location']; readonly url?: string; readonly tabId?: string }
  /** The agent is at work in this conversation. */
  working: boolean
  /** Whether anybody can see the pane. A hidden one keeps its shells, but not the computer. */
  shown: boolean
  canManageAgent: boolean
  tools: HomeTools
  expansion: WindowExpansion
  onClose: () => void
}

const noTabs: readonly never[] = []
const ignoreFailure = () => undefined
const newTerminalId = () => `terminal:${crypto.randomUUID()}`

/** The pane beside a conversation: web pages on this computer, and the agent's with its browser, screen and shells. */
export function ConversationBrowser({ api, data, organizationId, agentId, ...props }: ConversationBrowserProps) {
  const { shown, canManageAgent, onClose, local: localAgent = null } = props
  // The pages visited on this computer are remembered for all cloud agents together, and for all Local ones.
  const localScope = localAgent === null ? 'local' : 'local-agent-browser'
  // What was known of an agent must not be kept once the agent is forgotten.
  const [generation] = useState(() => data.viewGeneration(agentId))
  const recents = useRow(data.browserRecents, agentId)?.entries ?? noTabs
  const localRecents = useRow(data.browserRecents, localScope)?.entries ?? noTabs
  const cached = useRow(canManageAgent ? data.remoteBrowserTabs : null, agentId)?.tabs ?? noTabs
  const computer = useRef<RemoteComputerHandle>(null)
  const { location, url: firstUrl, tabId: firstId } = props.initial
  const [terminals, setTerminals] = useState(() => (location === 'terminal' ? [newTerminalId()] : []))
  const local = useLocalTabs(() => (location === 'local' ? [newLocalTab(firstUrl, firstId)] : []))
  const [selected, setSelected] = useState(() => local.tabs[0]?.id ?? terminals[0] ?? remotePlaceholder)
  /** The empty tab on this computer whose place a new tab of the remote browser takes as soon as it shows. */
  const replaced = useRef<string>(null)
  const [logVisit] = useState(() =>
    createVisitLog((visit) => void data.recordBrowserVisit(localScope, 0, visit).catch(ignoreFailure)),
  )
  const [view, setView] = useState<RemoteView>(null)
  const [isDenied, setIsDenied] = useState(false)
  const [hasRemote, setHasRemote] = useState(localAgent === null)
  const [order, setOrder] = useState<readonly string[]>([])
  const [toggleSlot, setToggleSlot] = useState<HTMLElement | null>(null)

  const saveTabs = (tabs: readonly RemoteBrowserTab[]) =>
    void data.saveRemoteBrowserTabs(agentId, generation, tabs).catch(ignoreFailure)
  const remote = useRemoteControl((tabs) => {
    setIsDenied(false)
    saveTabs(tabs)
  })
  const recordVisit = useCallback(
    (visit: Visit) => void data.recordBrowserVisit(agentId, generation, visit).catch(ignoreFailure),
    [data, agentId, generation],
  )
  useRemoteVisits(remote.snapshot, shown && isRemotePart(selected), recordVisit)

  const browser = remote.snapshot
  const isReady = browser?.status === 'ready'
  const isWaiting = isRemoteTab(selected) && browser?.tabs.some(({ targetId }) => targetId === targetIdOf(selected))
  // A tab that was chosen before the connection stood is shown now, or gone. From here on the browser says which it is.
  if (isRemoteTab(selected) && isReady && (!isWaiting || browser.activeId === targetIdOf(selected))) {
    setSelected(remotePlaceholder)
  }

  const part = { view, isDenied, cached, browser }
  const shells: PaneTab[] = terminals.map((id) => ({ id, title: 'Terminal', location: 'terminal' }))
  const pages: PaneTab[] = local.tabs.map((tab) => ({ id: tab.id, title: localTabTitle(tab), location: 'local' }))
  const all = [...pages, ...shells, ...(hasRemote ? remoteTabs(part) : [])]
  const nextOrder = orderTabs(order, all, part)
  if (nextOrder !== order) setOrder(nextOrder)
  const tabs = tabsInOrder(nextOrder, all)
  const shownId = shownTabId(selected, tabs, part)
  const isRemoteShown = isRemotePart(selected)

  useImperativeHandle(props.ref, () => ({
    context: () =>
      browserContextOf({
        ...{ selected, view, tabs, browser },
        localPages: new Map(local.tabs.map(({ id, page }) => [id, page])),
      }),
    openLocal(url, tabId) {
      const isWanted = url !== undefined || tabId !== undefined || local.tabs.length === 0
      select(isWanted ? local.open(url, tabId) : local.tabs[0]!.id)
    },
    closeLocal(tabId) {
      if (local.tabs.some(({ id }) => id === tabId)) close(tabId)
    },
    showRemote: () => select(remotePlaceholder),
    openTerminal: () => openTerminal(),
  }))

  function select(id: string) {
    if (isRemotePart(id)) {
      setHasRemote(true)
      setSelected(isReady ? remotePlaceholder : id)
      remote.forgetWishes()
      if (isRemoteTab(id)) remote.select(targetIdOf(id))
    } else {
      remote.client?.closeExtensionPopup()
      if (replaced.current === id) replaced.current = null
      setSelected(id)
    }
  }

  function replaceByRemoteTab(localTab: string) {
    select(remotePlaceholder)
    if (view === 'desktop-only' || computer.current?.showBrowser() === false) return
    replaced.current = localTab
    remote.openTab(() => {
      if (replaced.current === localTab) local.close(localTab)
      replaced.current = null
    })
  }

  function closeRemoteTab(targetId: string) {
    const isLast = remote.snapshot?.tabs.length === 1
    // A browser without tabs ends, and would take the agent's work along.
    if (isLast) void remote.client?.newTab().then((opened) => opened && remote.client?.closeTab(targetId))
    else remote.client?.closeTab(targetId)
  }

  function close(id: string) {
    if (isRemoteTab(id)) return closeRemoteTab(targetIdOf(id))
    const neighbour = id === shownId ? neighbourOf(tabs, id) : null
    if (id === remotePlaceholder) {
      setHasRemote(false)
      setView(null)
      remote.forgetTab()
    }
    setTerminals(terminals.filter((terminal) => terminal !== id))
    local.close(id)
    if (neighbour !== null) select(neighbour)
    else if (id === shownId) openPage()
  }

  /** In the place of the empty tab that it was chosen in. */
  function openTerminal(replaced?: string) {
    const id = newTerminalId()
    setTerminals([...terminals, id])
    if (replaced !== undefined) {
      setOrder(nextOrder.map((each) => (each === replaced ? id : each)))
      local.close(replaced)
    }
    select(id)
  }

  function openDesktop() {
    select(remotePlaceholder)
    if (computer.current) computer.current.showDesktop()
    else setView('desktop')
  }

  const openPage = (url?: string) => select(local.open(url))

  const onlyDesktop = () => {
    remote.forgetWishes()
    setView('desktop-only')
  }

  /** `localTab`: the empty tab on this computer where it was chosen. */
  const choose = (destination: Destination, focusAddress: () => void, localTab?: string) => {
    const isHere = destination === (localTab === undefined ? 'remote' : 'local')
    if (destination === 'terminal') openTerminal(localTab)
    else if (destination === 'desktop') openDesktop()
    else if (isHere) focusAddress()
    else if (localTab === undefined) openPage()
    else replaceByRemoteTab(localTab)
  }

  const renderHome =
    (localTab?: string) =>
    ({ navigate, focusAddress }: HomeActions) => (
      <BrowserHome
        location={localTab === undefined ? 'remote' : 'local'}
        recents={localTab === undefined ? recents : localRecents}
        tools={props.tools}
        canOpenTerminal={canManageAgent}
        isLocalOnly={localAgent !== null}
        canAgentBrowse={Boolean(localAgent?.threadId)}
        onNavigate={navigate}
        onChoose={(destination) => choose(destination, focusAddress, localTab)}
      />
    )

  return (
    <div className="@container/browser flex min-h-0 flex-1 flex-col">
      <BrowserTabStrip
        tabs={tabs}
        selected={shownId}
        onSelect={select}
        onNewTab={() => openPage()}
        onCloseTab={close}
        // The browser and the desktop of the computer have a button of their own for this.
        onRestore={props.expansion.expanded && !isRemoteShown ? props.expansion.toggle : undefined}
        onClose={onClose}
      >
        <span ref={setToggleSlot} className="contents" />
      </BrowserTabStrip>
      {local.tabs.map(({ id, initialUrl }) => (
        <Panel key={id} isShown={id === selected}>
          <ErrorBoundary>
            <LocalPage
              id={id}
              generation={props.navigationGeneration}
              local={localAgent?.threadId ? { threadId: localAgent.threadId, opening: localAgent.opening } : undefined}
              initialUrl={initialUrl}
              onPage={(page) => {
                local.report(id, page)
                logVisit(id, page)
              }}
              renderHome={renderHome(id)}
            />
          </ErrorBoundary>
        </Panel>
      ))}
      {terminals.map((id) => (
        <Panel key={id} isShown={id === selected}>
          <AgentTerminalConnector
            {...{ workspaceApi: api, organizationId, agentId }}
            onOpenDesktop={openDesktop}
            onOpenLink={(link) => {
              const url = normalizeWebUrl(link)
              if (url) openPage(url)
            }}
          />
        </Panel>
      ))}
      {shown && hasRemote && (
        <Panel isShown={isRemoteShown}>
          <ErrorBoundary>
            <RemoteComputer
              ref={computer}
              {...{ api, organizationId, agentId, view, toggleSlot }}
              working={props.working}
              active={isRemoteShown}
              expansion={props.expansion}
              rememberedTarget={remote.rememberedTarget}
              registerControl={remote.register}
              onView={setView}
              onShow={() => select(remotePlaceholder)}
              onNewTab={() => openPage()}
              onCloseTab={closeRemoteTab}
              onDesktopOnly={onlyDesktop}
              onDenied={() => {
                saveTabs([])
                setIsDenied(true)
                if (isRemoteShown) setSelected(remotePlaceholder)
                remote.forgetWishes()
              }}
              renderHome={renderHome()}
            />
          </ErrorBoundary>
        </Panel>
      )}
    </div>
  )
}

/** What is not shown stays as it is, and leaves the focus to the pane. */
function Panel({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const panel = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { activeElement } = document
    if (!isShown && panel.current?.contains(activeElement)) focusPlace(panel.current.parentElement!)
  }, [isShown])
  return (
    <div ref={panel} hidden={!isShown} className="flex min-h-0 flex-1 flex-col [&[hidden]]:hidden">
      {children}
    </div>
  )
}
