import { type ReactNode, useEffect } from 'react'
import { usePanelHost } from '#ui/agent/panel/panel-host.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import type { AgentComputerController, ComputerSection, ComputerSnapshot } from '../controller/snapshot.ts'
import { useComputer } from '../controller/use-computer.ts'
import { AgentComputerPreview } from '../preview/computer-preview.tsx'
import { ComputerProcessList } from './process-list.tsx'
import { useRememberedComputer } from './remembered-computer.ts'
import { ThreadWorkspacesPanel } from './thread-workspaces.tsx'

/** The side panel's view of the screen of the agent's computer. */
export function AgentScreen() {
  const { agent, organizationId } = usePanelHost()
  return (
    <ComputerPanel section="desktop">
      {(controller, { computer, frame, starting, paused }) => (
        <>
          <AgentComputerPreview
            {...{ computer, frame, starting, paused }}
            title="Screen"
            agentName={agent.name}
            onStart={() => void controller.start()}
            onToggle={() => (paused ? void controller.open() : controller.pause())}
          />
          <ThreadWorkspacesPanel organizationId={organizationId} agentId={agent.id} />
        </>
      )}
    </ComputerPanel>
  )
}

/** The side panel's view of what runs on the agent's computer. */
export function AgentProcesses() {
  const { openTerminal } = usePanelHost()
  return (
    <ComputerPanel section="processes">
      {(controller, { computer, paused }) => (
        <>
          {paused && (
            <div className="flex items-center justify-between gap-2">
              <Text tone="muted">Updates paused</Text>
              <Button variant="outline" size="compact" onClick={() => void controller.open()}>
                Resume
              </Button>
            </div>
          )}
          {computer?.can_control && (
            <Button variant="outline" icon={iconRegistry.Terminal} className="self-start" onClick={openTerminal}>
              Open terminal
            </Button>
          )}
          {computer && <ComputerProcessList processes={computer.processes} />}
        </>
      )}
    </ComputerPanel>
  )
}

interface ComputerPanelProps {
  section: ComputerSection
  children: (controller: AgentComputerController, snapshot: ComputerSnapshot) => ReactNode
}

function ComputerPanel({ section, children }: ComputerPanelProps) {
  const { agent, data, organizationId, conversationId } = usePanelHost()
  const { workspace } = useWorkspace().api
  const isWorking = useShell(({ conversation }) => conversation?.active ?? false)
  const { remember, ...memory } = useRememberedComputer({
    api: workspace,
    data,
    agentId: agent.id,
    conversationId,
    section,
  })
  const [controller, snapshot] = useComputer({
    ...{ organizationId, section, api: memory.api, remembered: memory.remembered },
    agentId: agent.id,
    preview: true,
    working: isWorking,
  })
  const { error, stale, computer, loading, starting } = snapshot
  useEffect(() => remember(computer), [remember, computer])
  return (
    <ScrollArea autoHide className="min-h-0 flex-1" contentClassName="flex flex-col gap-4 px-5 pt-3 pb-4">
      {error && (
        <Callout
          tone="danger"
          icon={iconRegistry.CircleAlert}
          title={error}
          action={
            <Button
              variant="outline"
              size="compact"
              disabled={loading || starting}
              onClick={() => void controller.open(section)}
            >
              Retry
            </Button>
          }
        />
      )}
      {stale && (
        <Text as="p" role="status" tone="muted">
          Can’t reach the agent. Showing its last status.
        </Text>
      )}
      {!computer && !error && <Skeleton className="h-40 w-full" />}
      {children(controller, snapshot)}
    </ScrollArea>
  )
}
