import { type ReactNode, type RefObject, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { isBlankPageUrl } from '#shared/web-address.ts'
import type { ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { useBrowserShortcuts } from './browser-shortcuts.ts'
import { createRenewableBrowser, type RenewableBrowser } from './client/renewable-browser.ts'
import type { RemoteBrowserClient, RemoteBrowserSnapshot } from './client/snapshot.ts'
import { ExtensionPopupDialog } from './extension-popup-dialog.tsx'
import type { ExtensionPins } from './extensions-menu.tsx'
import { createFramePainter, type FramePainter } from './frame-painter.ts'
import { PageDialog } from './page-dialog.tsx'
import { RemotePageSurface } from './page-surface.tsx'
import { RemoteBrowserToolbar } from './toolbar.tsx'
import type { WindowExpansion } from './window-expansion.tsx'

export interface RemoteBrowserProps {
  /** Changes with every renewal. */
  connection: ComputerConnection
  /** The person sees the browser. */
  active: boolean
  /** Asks for a new connection. */
  onReconnect: () => void
  /** The computer offers only its screen. */
  onLegacyRelay: () => void
  /** Returns the function that ends the registration. */
  registerControl: (client: RemoteBrowserClient) => () => void
  onNewTab: () => void
  onCloseTab: (targetId: string) => void
  /** The tab that was selected last. */
  rememberedTarget: RefObject<string | null>
  expansion: WindowExpansion
  pins: ExtensionPins
  onOpenDesktop: () => void
  /** What stands in the place of an empty page. */
  renderHome: (actions: HomeActions) => ReactNode
}

/** The browser of the agent's computer. */
export function RemoteBrowser(props: RemoteBrowserProps) {
  const { connection, active, onReconnect } = props
  const [painter] = useState(createFramePainter)
  const [browser, setBrowser] = useState<RenewableBrowser | 'failed' | null>(null)
  const isNewWanted = useRef(false)
  const latest = useRef(props)
  useEffect(() => {
    latest.current = props
  })

  useEffect(() => {
    let end: (() => void) | null = () => undefined
    const create = () => {
      const { connection: first, active: isActive, registerControl, rememberedTarget } = latest.current
      const created = createRenewableBrowser({
        address: first.url ?? '',
        active: isActive,
        rememberedTargetId: rememberedTarget.current,
        onFrame: (frame) => void painter.paint(frame),
        onLegacyRelay: () => latest.current.onLegacyRelay(),
      })
      const unregister = registerControl(created)
      setBrowser(created)
      end = () => {
        unregister()
        void created.close()
      }
    }
    // A view that goes at once connects to nothing.
    queueMicrotask(() => {
      try {
        if (end) create()
      } catch {
        setBrowser('failed')
      }
    })
    return () => {
      end?.()
      end = null
    }
  }, [painter])

  const isCreated = browser !== null && browser !== 'failed'
  useEffect(() => {
    if (isCreated) browser.setActive(active)
  }, [browser, isCreated, active])

  useEffect(() => {
    if (!isCreated || connection.url === undefined) return
    browser.connect(connection.url, isNewWanted.current)
    isNewWanted.current = false
  }, [browser, isCreated, connection])

  const reconnect = () => {
    isNewWanted.current = true
    onReconnect()
  }

  if (browser === 'failed') {
    return (
      <div className="p-3">
        <BrowserNotice text="Could not connect to the remote browser." onReconnect={reconnect} />
      </div>
    )
  }
  return browser && <ConnectedBrowser {...props} client={browser} painter={painter} onReconnect={reconnect} />
}

const BrowserNotice = ({ text, onReconnect }: { text: string; onReconnect: () => void }) => (
  <Callout
    tone="danger"
    icon={iconRegistry.CircleAlert}
    title={text}
    action={
      <Button variant="outline" size="compact" onClick={onReconnect}>
        Reconnect
      </Button>
    }
  />
)

interface ConnectedBrowserProps extends RemoteBrowserProps {
  client: RemoteBrowserClient
  painter: FramePainter
}

function statusOf({ status, loading }: RemoteBrowserSnapshot): string {
  if (status === 'connecting') return 'Connecting to browser'
  if (status === 'disconnected') return 'Browser disconnected'
  return loading ? 'Loading page' : 'Browser connected'
}

function ConnectedBrowser({ client, painter, ...props }: ConnectedBrowserProps) {
  const { active, onReconnect, onNewTab, onCloseTab, onOpenDesktop } = props
  const snapshot = useSyncExternalStore(client.subscribe, client.getSnapshot)
  const { status, activeId, pageReady, error, dialog, extensionPopup, standstill } = snapshot
  const section = useRef<HTMLElement>(null)
  const address = useRef<HTMLInputElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const isReady = status === 'ready'
  const isHome = isReady && (activeId === null || (pageReady && isBlankPageUrl(snapshot.url)))
  useBrowserShortcuts({ client, section, address, onNewTab, onCloseTab })

  const isOpeningDesktop = useRef(false)
  async function openDesktop() {
    if (isOpeningDesktop.current) return
    isOpeningDesktop.current = true
    if (await client.bringSelectedTabToFront()) onOpenDesktop()
    isOpeningDesktop.current = false
  }

  const navigate = (text: string) => {
    if (text.trim() === '') return
    client.navigate(text.trim())
    field.current?.focus()
  }
  const focusAddress = () => address.current?.focus()

  const emptyTab = isHome && active ? activeId : null
  useEffect(() => {
    // Whoever opens a tab goes on with its address; who writes to the agent meanwhile writes on.
    const isElsewhere = !section.current?.parentElement?.closest('aside')?.contains(document.activeElement)
    if (emptyTab !== null && (!isElsewhere || document.activeElement === document.body)) address.current?.focus()
  }, [emptyTab])

  return (
    <section ref={section} aria-label="Remote browser" className="relative flex min-h-0 flex-1 flex-col contain-layout">
      <VisuallyHidden role="status">{statusOf(snapshot)}</VisuallyHidden>
      <RemoteBrowserToolbar
        {...{ client, snapshot, section, address, isHome, navigate }}
        active={active}
        expansion={props.expansion}
        pins={props.pins}
        onOpenDesktop={() => void openDesktop()}
        onLeave={() => field.current?.focus()}
      />
      {error && status !== 'disconnected' && (
        <div className="px-3 pt-1">
          <BrowserNotice text={error} onReconnect={onReconnect} />
        </div>
      )}
      <div className="relative m-2 min-h-0 flex-1 overflow-hidden rounded-md ring-1 ring-line-soft">
        <RemotePageSurface
          {...{ client, painter, field }}
          kind="page"
          covered={isHome || standstill !== null || status === 'disconnected'}
        />
        {isHome && <Home render={props.renderHome} {...{ navigate, focusAddress }} />}
        {standstill && (
          <StoppedPage why={standstill} onReload={client.reload} onOpenDesktop={() => void openDesktop()} />
        )}
        {status === 'disconnected' && <DisconnectedBrowser error={error} onReconnect={onReconnect} />}
      </div>
      {active && dialog && <PageDialog {...{ client, dialog, field }} container={section} />}
      {active && extensionPopup && (
        <ExtensionPopupDialog {...{ client, painter }} popup={extensionPopup} container={section} />
      )}
    </section>
  )
}

interface HomeActions {
  navigate(address: string): void
  focusAddress(): void
}

const Home = ({ render, ...actions }: HomeActions & { render: RemoteBrowserProps['renderHome'] }) => (
  <div className="absolute inset-0 bg-bg">{render(actions)}</div>
)

function DisconnectedBrowser({ error, onReconnect }: { error: string | null; onReconnect: () => void }) {
  const isTold = error === null || error.startsWith('Browser disconnected')
  return (
    <div className="absolute inset-0 flex bg-bg">
      <EmptyState
        title="Browser disconnected"
        description={isTold ? 'The connection to the agent’s browser dropped.' : error}
        actions={
          <Button variant="primary" onClick={onReconnect}>
            Reconnect
          </Button>
        }
      />
    </div>
  )
}

const standstills = {
  question: {
    title: 'This page waits for an answer',
    description: 'It asked something while nobody was watching. Answer it in Full desktop, or reload the page.',
  },
  crash: { title: 'This page has stopped', description: 'Reload it to go on.' },
}

interface StoppedPageProps {
  why: keyof typeof standstills
  onReload: () => void
  onOpenDesktop: () => void
}

function StoppedPage({ why, onReload, onOpenDesktop }: StoppedPageProps) {
  const isQuestion = why === 'question'
  return (
    <div role="status" className="absolute inset-0 flex bg-bg">
      <EmptyState
        {...standstills[why]}
        actions={
          <>
            {isQuestion && (
              <Button variant="primary" onClick={onOpenDesktop}>
                Open Full desktop
              </Button>
            )}
            <Button variant={isQuestion ? 'outline' : 'primary'} onClick={onReload}>
              Reload page
            </Button>
          </>
        }
      />
    </div>
  )
}
