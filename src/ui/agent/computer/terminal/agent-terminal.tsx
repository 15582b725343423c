import { type ReactNode, useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import { openTerminal } from './open-terminal.ts'

export interface AgentTerminalConnectorProps {
  workspaceApi: Pick<WorkspaceApi, 'terminal'>
  organizationId: string
  agentId: string
  onOpenDesktop: () => void
  onOpenLink: (url: string) => void
}

type ConnectorState =
  | { readonly kind: 'connecting' | 'desktop' }
  | { readonly kind: 'ready'; readonly url: string }
  | { readonly kind: 'failed'; readonly message: string }

const againMs = 2000
const deadlineMs = 30_000

type Ask = (signal: AbortSignal) => ReturnType<WorkspaceApi['terminal']>

/** Asks until the computer has a shell to offer. */
async function findShell(ask: Ask, signal: AbortSignal): Promise<ConnectorState> {
  const deadline = Date.now() + deadlineMs
  for (;;) {
    const { state, kind, url } = await ask(signal)
    if (state !== 'starting') {
      if (kind === 'desktop') return { kind: 'desktop' }
      if (url === undefined) throw new Error('The terminal could not connect.')
      return { kind: 'ready', url }
    }
    if (Date.now() >= deadline) throw new Error('The computer is taking too long to start.')
    await pause(againMs, signal)
  }
}

/** A shell on the agent's computer. */
export function AgentTerminalConnector({
  workspaceApi,
  organizationId,
  agentId,
  ...props
}: AgentTerminalConnectorProps) {
  const [state, setState] = useState<ConnectorState>({ kind: 'connecting' })
  const [attempt, setAttempt] = useState(0)
  const connect = () => {
    setState({ kind: 'connecting' })
    setAttempt(attempt + 1)
  }

  useEffect(() => {
    const running = new AbortController()
    const { signal } = running
    const show = (next: ConnectorState) => signal.aborted || setState(next)
    findShell((each) => workspaceApi.terminal({ organizationId, agentId, signal: each }), signal).then(
      show,
      (error: unknown) => show({ kind: 'failed', message: errorText(error, 'The terminal could not connect.') }),
    )
    return () => running.abort()
  }, [workspaceApi, organizationId, agentId, attempt])

  switch (state.kind) {
    case 'connecting':
      return (
        <TerminalFrame>
          <p role="status" className="flex items-center gap-2 p-4 text-ui-compact opacity-70">
            <DotGridSpinner />
            Starting a shell on the agent’s computer…
          </p>
        </TerminalFrame>
      )
    case 'desktop':
      return (
        <TerminalFrame>
          <div className="m-auto flex flex-col items-center gap-3 p-4 text-center font-sans text-ui-md">
            <p>This computer’s terminal runs on its desktop.</p>
            <Button variant="secondary" onClick={props.onOpenDesktop}>
              Open desktop
            </Button>
          </div>
        </TerminalFrame>
      )
    case 'failed':
      return (
        <TerminalFrame>
          <StatusBar message={state.message} action="Try again" onAction={connect} />
        </TerminalFrame>
      )
    case 'ready':
      return <AgentTerminal key={attempt} url={state.url} onRestart={connect} onOpenLink={props.onOpenLink} />
  }
}

/** It is dark whatever the theme. */
const TerminalFrame = ({ children }: { children: ReactNode }) => (
  <div className="dark relative m-2 mt-0 flex min-h-0 flex-1 flex-col overflow-hidden rounded-md bg-[#17171a] font-mono text-[#e4e4e7]">
    {children}
  </div>
)

function StatusBar({ message, action, onAction }: { message: string; action?: string; onAction?: () => void }) {
  return (
    <div
      role="status"
      className="mt-auto flex min-h-10 shrink-0 items-center justify-between gap-3 border-t border-white/10 bg-[#222226] py-1.5 ps-4 pe-2 font-sans text-ui-compact"
    >
      <span className="min-w-0 wrap-anywhere">{message}</span>
      {action && (
        <Button variant="secondary" size="compact" onClick={onAction}>
          {action}
        </Button>
      )}
    </div>
  )
}

function AgentTerminal({
  url,
  onRestart,
  onOpenLink,
}: {
  url: string
  onRestart: () => void
  onOpenLink: (url: string) => void
}) {
  const area = useRef<HTMLDivElement>(null)
  const [ending, setEnding] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const openLink = useRef(onOpenLink)
  useEffect(() => {
    openLink.current = onOpenLink
  })

  useEffect(
    () =>
      openTerminal({
        area: area.current!,
        url,
        onOpen: () => undefined,
        onOpenLink: (link) => openLink.current(link),
        onNotice: setNotice,
        // What went wrong first is the reason.
        onEnd: (message) => setEnding((told) => told ?? message),
      }),
    [url],
  )

  return (
    <TerminalFrame>
      <div className="min-h-0 flex-1 bg-inherit p-3 pe-1">
        <div ref={area} role="application" aria-label="Agent terminal" className="size-full" />
      </div>
      {ending ? (
        <StatusBar message={ending} action="New terminal" onAction={onRestart} />
      ) : (
        notice && <StatusBar message={notice} />
      )}
    </TerminalFrame>
  )
}
