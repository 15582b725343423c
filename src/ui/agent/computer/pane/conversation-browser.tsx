import { type Ref, useCallback, useImperativeHandle, useRef, useState } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import type { RemoteBrowserTab } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import type { BrowserContext } from '#ui/state/delivery/types.ts'
import type { WindowExpansion } from '../remote-browser/window-expansion.tsx'
import { AgentTerminalConnector } from '../terminal/agent-terminal.tsx'
import { browserContextOf } from './browser-context.ts'
import { BrowserHome, type Destination, type HomeTools } from './browser-home.tsx'
import { RemoteComputer, type RemoteComputerHandle } from './remote-computer.tsx'
import {
  isDesktopView,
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
  /** What the person looks at, for the message that they send. */
  context(): BrowserContext
}

export interface ConversationBrowserProps {
  ref?: Ref<ConversationBrowserHandle>
  api: WorkspaceApi
  data: WorkspaceCache
  organizationId: string
  agentId: string
  /** The agent is at work in this conversation. */
  working: boolean
  /** Whether anybody can see the pane. A hidden one keeps its shells, but not the computer. */
  shown: boolean
  canManageAgent: boolean
  tools: HomeTools
  expansion: WindowExpansion
  onOpenLink: (url: string) => void
  onClose: () => void
}

const noTabs: readonly never[] = []
const ignoreFailure = () => undefined

/** The pane beside a conversation that shows the agent's computer: its browser, its screen and its shells. */
export function ConversationBrowser({ api, data, organizationId, agentId, ...props }: ConversationBrowserProps) {
  const { shown, canManageAgent, onClose } = props
  // What was known of an agent must not be kept once the agent is forgotten.
  const [generation] = useState(() => data.viewGeneration(agentId))
  const recents = useRow(data.browserRecents, agentId)?.entries ?? noTabs
  const cached = useRow(canManageAgent ? data.remoteBrowserTabs : null, agentId)?.tabs ?? noTabs
  const computer = useRef<RemoteComputerHandle>(null)
  const [terminals, setTerminals] = useState<readonly string[]>([])
  const [selected, setSelected] = useState(remotePlaceholder)
  const [view, setView] = useState<RemoteView>(null)
  const [isDenied, setIsDenied] = useState(false)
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
  const all = [...shells, ...remoteTabs(part)]
  const nextOrder = orderTabs(order, all, part)
  if (nextOrder !== order) setOrder(nextOrder)
  const tabs = tabsInOrder(nextOrder, all)
  const shownId = shownTabId(selected, tabs, part)
  const isRemoteShown = isRemotePart(selected)

  useImperativeHandle(props.ref, () => ({
    context: () => browserContextOf({ selected, view, tabs, browser }),
  }))

  function select(id: string) {
    if (isRemotePart(id)) {
      setSelected(isReady ? remotePlaceholder : id)
      remote.forgetWishes()
      if (isRemoteTab(id)) remote.select(targetIdOf(id))
    } else {
      remote.client?.closeExtensionPopup()
      setSelected(id)
    }
  }

  function openTab() {
    setSelected(remotePlaceholder)
    if (computer.current?.showBrowser()) remote.openTab()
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
    if (id === remotePlaceholder) return onClose()
    setTerminals(terminals.filter((terminal) => terminal !== id))
    if (neighbour !== null) select(neighbour)
  }

  function openTerminal() {
    const id = `terminal:${crypto.randomUUID()}`
    setTerminals([...terminals, id])
    select(id)
  }

  function openDesktop() {
    setSelected(remotePlaceholder)
    remote.forgetWishes()
    computer.current?.showDesktop()
  }

  const onlyDesktop = () => {
    remote.forgetWishes()
    setView('desktop-only')
  }

  const choose = (destination: Destination, focusAddress: () => void) => {
    if (destination === 'terminal') openTerminal()
    else if (destination === 'desktop') openDesktop()
    else focusAddress()
  }

  return (
    <div className="@container/browser flex min-h-0 flex-1 flex-col">
      <BrowserTabStrip
        tabs={tabs}
        selected={shownId}
        canOpenTab={view !== 'desktop-only' && !isDenied && (browser !== null || isDesktopView(view))}
        onSelect={select}
        onNewTab={openTab}
        onCloseTab={close}
        onClose={onClose}
      >
        <span ref={setToggleSlot} className="contents" />
      </BrowserTabStrip>
      {terminals.map((id) => (
        <Panel key={id} isShown={id === selected}>
          <AgentTerminalConnector
            {...{ workspaceApi: api, organizationId, agentId }}
            onOpenDesktop={openDesktop}
            onOpenLink={(link) => {
              const url = normalizeWebUrl(link)
              if (url) props.onOpenLink(url)
            }}
          />
        </Panel>
      ))}
      {shown && (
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
              onNewTab={openTab}
              onCloseTab={closeRemoteTab}
              onDesktopOnly={onlyDesktop}
              onDenied={() => {
                saveTabs([])
                setIsDenied(true)
                setSelected(remotePlaceholder)
                remote.forgetWishes()
              }}
              renderHome={({ navigate, focusAddress }) => (
                <BrowserHome
                  recents={recents}
                  tools={props.tools}
                  canOpenTerminal={canManageAgent}
                  onNavigate={navigate}
                  onChoose={(destination) => choose(destination, focusAddress)}
                />
              )}
            />
          </ErrorBoundary>
        </Panel>
      )}
    </div>
  )
}

/** What is not shown stays as it is. */
const Panel = ({ isShown, children }: { isShown: boolean; children: React.ReactNode }) => (
  <div hidden={!isShown} className="flex min-h-0 flex-1 flex-col [&[hidden]]:hidden">
    {children}
  </div>
)
