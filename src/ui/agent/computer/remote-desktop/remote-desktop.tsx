import { useCallback, useId, useRef, useState } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import { ReconnectButton } from '../remote-browser/reconnect-button.tsx'
import { ExpansionButton, type WindowExpansion } from '../remote-browser/window-expansion.tsx'
import { DesktopScreen } from './desktop-screen.tsx'
import type { ScreenStatus } from './screen-connection.ts'

export interface RemoteDesktopPanelProps {
  /** Changes with every renewal. */
  connection: ComputerConnection
  resizeSession: boolean
  /** A new connection has been asked for. */
  connecting: boolean
  connectionError: string | null
  label: string
  expansion: WindowExpansion
  /** Asks for a new connection. */
  onReconnect: () => void
  onDisconnect: () => void
}

const waiting: ScreenStatus = { connected: false, error: null }

/** The whole screen of the agent's computer, and control of it. */
export function RemoteDesktopPanel({ connection, connectionError, onReconnect, ...props }: RemoteDesktopPanelProps) {
  const head = useRef<HTMLElement>(null)
  const hintId = useId()
  /** A screen that works stays on the address that it was opened with. */
  const [used, setUsed] = useState(connection)
  const [status, setStatus] = useState(waiting)
  const [isNewWanted, setIsNewWanted] = useState(false)
  const { connected } = status
  const error = connected ? null : (connectionError ?? status.error)

  if (used !== connection && (isNewWanted || (!connected && used.url !== connection.url))) {
    setIsNewWanted(false)
    setUsed(connection)
    setStatus(waiting)
  }

  const reconnect = () => {
    setIsNewWanted(true)
    onReconnect()
  }
  const leave = useCallback(() => head.current?.querySelector<HTMLElement>('[data-expansion]')?.focus(), [])

  return (
    <section aria-label={props.label} className="flex min-h-0 flex-1 flex-col">
      <header ref={head} className="flex h-12 shrink-0 items-center gap-2 ps-4 pe-3">
        <Icon icon={iconRegistry.Laptop} tone="muted" className="me-1" />
        <div className="min-w-0 flex-1">
          <Text as="h2" weight="medium" truncate>
            {props.label}
          </Text>
          <Text as="p" role="status" size="sm" tone="muted" className="flex items-center gap-1.5">
            <span
              aria-hidden
              className={mergeClassNames(
                'size-2 shrink-0 rounded-full bg-line-control',
                connected && 'bg-tone-warning',
              )}
            />
            {connected ? 'You have control' : error ? 'Disconnected' : 'Connecting…'}
          </Text>
        </div>
        <IconButton icon={iconRegistry.RotateCw} label="Reconnect" size="compact" onClick={reconnect} />
        <Button variant="secondary" size="compact" onClick={props.onDisconnect}>
          Stop control
        </Button>
        <ExpansionButton expansion={props.expansion} />
      </header>
      {error && (
        <div className="px-2 pb-2">
          <Callout
            tone="danger"
            icon={iconRegistry.CircleAlert}
            title={error}
            action={
              <ReconnectButton variant="outline" size="compact" connecting={props.connecting} onReconnect={reconnect} />
            }
          />
        </div>
      )}
      <DesktopScreen
        connection={used}
        resizeSession={props.resizeSession}
        status={{ connected, error }}
        label={props.label}
        hintId={hintId}
        onStatus={setStatus}
        onLeave={leave}
      />
      <footer className="flex shrink-0 flex-wrap justify-between gap-x-4 px-4 pt-2 pb-3 text-ui-sm text-fg-muted">
        <span>Shared with this agent.</span>
        <span id={hintId}>Click to use · Cmd/Ctrl V to paste · Ctrl Shift Space for controls</span>
      </footer>
    </section>
  )
}
