import { type ReactNode, type RefObject, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { isBlankPageUrl } from '#shared/web-address.ts'
import type { ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { mayTakeFocus } from '../may-take-focus.ts'
import { useBrowserShortcuts } from './browser-shortcuts.ts'
import { createRenewableBrowser, type RenewableBrowser } from './client/renewable-browser.ts'
import type { RemoteBrowserClient, RemoteBrowserSnapshot } from './client/snapshot.ts'
import { ExtensionPopupDialog } from './extension-popup-dialog.tsx'
import type { ExtensionPins } from './extensions-menu.tsx'
import { createFramePainter, type FramePainter } from './frame-painter.ts'
import { PageDialog } from './page-dialog.tsx'
import { RemotePageSurface } from './page-surface.tsx'
import { ReconnectButton } from './reconnect-button.tsx'
import { RemoteBrowserToolbar } from './toolbar.tsx'
import type { WindowExpansion } from './window-expansion.tsx'

interface Reconnection {
  /** A new connection has been asked for. */
  connecting: boolean
  /** Why there is no new one. */
  connectionError: string | null
  /** Asks for a new connection. */
  onReconnect: () => void
}

export interface RemoteBrowserProps extends Reconnection {
  /** Changes with every renewal. */
  connection: ComputerConnection
  /** The person sees the browser. */
  active: boolean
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
  const [browser, setBrowser] = useState<RenewableBrowser | null>(null)
  /** It leads to no browser, but the next one may. */
  const [failedAddress, setFailedAddress] = useState<string>()
  const isFailed = failedAddress !== undefined && failedAddress === connection.url
  const isNewWanted = useRef(false)
  const latest = useRef(props)
  useEffect(() => {
    latest.current = props
  })

  useEffect(() => {
    if (isFailed) return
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
      isNewWanted.current = false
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
        setFailedAddress(latest.current.connection.url)
      }
    })
    return () => {
      end?.()
      end = null
    }
  }, [painter, isFailed])

  useEffect(() => {
    browser?.setActive(active)
  }, [browser, active])

  useEffect(() => {
    if (!browser || connection.url === undefined) return
    browser.connect(connection.url, isNewWanted.current)
    isNewWanted.current = false
  }, [browser, connection])

  const reconnect = () => {
    isNewWanted.current = true
    onReconnect()
  }

  if (isFailed) {
    return (
      <div className="p-3">
        <BrowserNotice {...props} error="Could not connect to the remote browser." onReconnect={reconnect} />
      </div>
    )
  }
  return browser && <ConnectedBrowser {...props} client={browser} painter={painter} onReconnect={reconnect} />
}

const BrowserNotice = ({ error, connecting, connectionError, onReconnect }: Reconnection & { error: string }) => (
  <Callout
    tone="danger"
    icon={iconRegistry.CircleAlert}
    title={connectionError ?? error}
    action={<ReconnectButton variant="outline" size="compact" {...{ connecting, onReconnect }} />}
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
  const { active, onNewTab, onCloseTab, onOpenDesktop } = props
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

  /** Whoever has sent the page somewhere goes on there, as in every browser. */
  const goesOn = useRef(false)
  const goOnInPage = () => {
    field.current?.focus()
    if (document.activeElement === address.current) address.current?.blur()
  }
  const navigate = async (text: string) => {
    if (text.trim() === '') return
    goesOn.current = true
    goOnInPage()
    await client.navigate(text.trim())
  }
  useEffect(() => {
    // What stands in the place of an empty page keeps the focus from it.
    if (!isHome && goesOn.current && document.activeElement === document.body) field.current?.focus()
    goesOn.current = false
  }, [isHome])
  const focusAddress = () => address.current?.focus()

  const emptyTab = isHome && active ? activeId : null
  useEffect(() => {
    // Whoever opens a tab goes on with its address.
    if (emptyTab !== null && section.current && mayTakeFocus(section.current)) address.current?.focus()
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
          <BrowserNotice {...props} error={error} />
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
        {status === 'disconnected' && <DisconnectedBrowser {...props} error={error} />}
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

function DisconnectedBrowser({
  error,
  connecting,
  connectionError,
  onReconnect,
}: Reconnection & { error: string | null }) {
  const isTold = error === null || error.startsWith('Browser disconnected')
  return (
    <div className="absolute inset-0 flex bg-bg">
      <EmptyState
        title="Browser disconnected"
        description={connectionError ?? (isTold ? 'The connection to the agent’s browser dropped.' : error)}
        actions={<ReconnectButton variant="primary" {...{ connecting, onReconnect }} />}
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
