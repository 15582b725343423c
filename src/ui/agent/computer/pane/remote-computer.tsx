import {
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { createPortal } from 'react-dom'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type AgentComputerController, type ComputerSnapshot, isControllable } from '../controller/snapshot.ts'
import { isAttended, onAttendanceChange, useComputer } from '../controller/use-computer.ts'
import type { RemoteBrowserClient } from '../remote-browser/client/snapshot.ts'
import { RemoteBrowser, type RemoteBrowserProps } from '../remote-browser/remote-browser.tsx'
import type { WindowExpansion } from '../remote-browser/window-expansion.tsx'
import { RemoteDesktopPanel } from '../remote-desktop/remote-desktop.tsx'
import { automaticStep, fullInitiative, isDenied } from './automatic-step.ts'
import { ComputerStatus } from './computer-status.tsx'
import { isDesktopView, type RemoteView } from './tab-list.ts'

export interface RemoteComputerHandle {
  /** False when the browser cannot be shown by itself. */
  showBrowser(): boolean
  showDesktop(): void
}

export interface RemoteComputerProps extends Pick<
  RemoteBrowserProps,
  'onNewTab' | 'onCloseTab' | 'rememberedTarget' | 'renderHome'
> {
  ref: Ref<RemoteComputerHandle>
  api: WorkspaceApi
  organizationId: string
  agentId: string
  working: boolean
  /** The person sees the computer. */
  active: boolean
  view: RemoteView
  expansion: WindowExpansion
  /** Takes the button that switches between browser and desktop. */
  toggleSlot: HTMLElement | null
  registerControl: (client: RemoteBrowserClient, isAllowed: () => boolean) => () => void
  onView: (view: RemoteView) => void
  onDenied: () => void
  onDesktopOnly: () => void
  /** Selects the computer in the pane. */
  onShow: () => void
}

/** The agent's computer in the browser pane: its browser, its whole screen, or what keeps both from showing. */
export function RemoteComputer(props: RemoteComputerProps) {
  const { api, organizationId, agentId, working, active, view, expansion, onView } = props
  const section = { section: 'browser', preview: false } as const
  const [controller, snapshot] = useComputer({ api, organizationId, agentId, working, ...section })
  const { connection, connecting, connectionError } = snapshot
  const [pinIds, setPinIds] = useState<readonly string[]>([])
  const isSeen = useSyncExternalStore(onAttentionChange, isPageSeen)
  const denied = isDenied(snapshot)
  const isMac = connection?.platform === 'macos'
  const isDesktop = isDesktopView(view) || isMac
  const startAgain = useInitiative(controller, snapshot)
  useChange(denied, props.onDenied)
  useChange(isMac, props.onDesktopOnly)

  const connect = () => void controller.connect()
  function switchTo(next: RemoteView) {
    onView(next)
    controller.disconnect()
    connect()
  }
  useImperativeHandle(props.ref, () => ({
    showBrowser() {
      if (view === 'desktop-only' || isMac) return false
      if (view === 'desktop') switchTo('browser')
      return true
    },
    showDesktop: () => isDesktop || switchTo('desktop'),
  }))

  const isConnected = connection?.url !== undefined && !denied
  const hasChoice = isControllable(snapshot.computer) && !denied && view !== 'desktop-only' && !isMac
  return (
    <>
      {props.toggleSlot &&
        hasChoice &&
        (view !== null || isConnected) &&
        createPortal(
          <ViewToggle
            isDesktop={isDesktop}
            isBusy={connecting}
            onClick={() => {
              props.onShow()
              switchTo(isDesktop ? 'browser' : 'desktop')
            }}
          />,
          props.toggleSlot,
        )}
      {!isConnected ? (
        <ComputerStatus {...{ controller, snapshot, isDesktop, expansion }} onStart={startAgain} />
      ) : isDesktop ? (
        <OnceActive active={active}>
          <RemoteDesktopPanel
            {...{ connection, connecting, connectionError, expansion }}
            resizeSession={active && !isMac}
            label="Full desktop"
            onReconnect={connect}
            onDisconnect={controller.disconnect}
          />
        </OnceActive>
      ) : (
        <RemoteBrowser
          {...{ connection, connecting, connectionError, expansion }}
          active={active && isSeen}
          onNewTab={props.onNewTab}
          onCloseTab={props.onCloseTab}
          rememberedTarget={props.rememberedTarget}
          renderHome={props.renderHome}
          pins={{ ids: pinIds, set: setPinIds }}
          onReconnect={connect}
          registerControl={(client) => props.registerControl(client, () => !isDenied(controller.getSnapshot()))}
          onOpenDesktop={() => switchTo('desktop')}
          onLegacyRelay={() => {
            props.onDesktopOnly()
            switchTo('desktop-only')
          }}
        />
      )}
    </>
  )
}

/** Connects to a screen only when somebody looks at it, and then stays connected. */
function OnceActive({ active, children }: { active: boolean; children: ReactNode }) {
  const [wasActive, setWasActive] = useState(active)
  if (active && !wasActive) setWasActive(true)
  return wasActive && children
}

/** Calls back whenever the state begins. */
function useChange(isOn: boolean, onBegin: () => void): void {
  const latest = useRef(onBegin)
  useEffect(() => {
    latest.current = onBegin
  })
  useEffect(() => {
    if (isOn) latest.current()
  }, [isOn])
}

/** Starts and connects by itself while somebody is there. Returns the start that the person asks for. */
function useInitiative(controller: AgentComputerController, snapshot: ComputerSnapshot): () => void {
  const initiative: RefObject<typeof fullInitiative> = useRef(fullInitiative)
  useEffect(() => {
    const act = () => {
      const step = isAttended() ? automaticStep(controller.getSnapshot(), initiative.current) : null
      if (step === null) return
      initiative.current = { mayStart: false, mayConnect: step === 'start' }
      void controller[step]()
    }
    act()
    return onAttendanceChange(act)
  }, [controller, snapshot])
  return () => {
    initiative.current = { ...initiative.current, mayConnect: true }
    void controller.start()
  }
}

const ViewToggle = ({ isDesktop, isBusy, onClick }: { isDesktop: boolean; isBusy: boolean; onClick: () => void }) => {
  const label = isDesktop ? 'Browser view' : 'Full desktop'
  return (
    <Button
      variant="ghost"
      size="compact"
      icon={isDesktop ? iconRegistry.Globe : iconRegistry.Laptop}
      title={label}
      aria-label={label}
      disabled={isBusy}
      focusableWhenDisabled
      onClick={onFirstClick(onClick)}
    >
      <span className="hidden @min-[35rem]/browser:inline">{label}</span>
    </Button>
  )
}
