import type { ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AgentComputerController, ComputerSnapshot } from '../controller/snapshot.ts'
import { AgentComputerPreview } from '../preview/computer-preview.tsx'
import type { WindowExpansion } from '../remote-browser/window-expansion.tsx'

export interface ComputerStatusProps {
  controller: AgentComputerController
  snapshot: ComputerSnapshot
  isDesktop: boolean
  expansion: WindowExpansion
  onStart: () => void
}

/** What stands in the place of the computer until it is connected, with the next step. */
export function ComputerStatus({ controller, snapshot, isDesktop, expansion, onStart }: ComputerStatusProps) {
  const { connectionError, error, stale, computer, computerControlDenied } = snapshot
  const problem = connectionError ?? error
  // A computer that did not start has a button for that already.
  const canRetry = !computer || computer.state === 'ready' || computerControlDenied
  const retry = async () => {
    await controller.open('browser', { preview: false })
    await controller.connect()
  }
  return (
    <ScrollArea className="min-h-0 flex-1" contentClassName="flex min-h-full flex-col gap-3 p-4">
      {expansion.expanded && (
        <Button variant="outline" size="compact" className="self-end" onClick={expansion.toggle}>
          Restore split view
        </Button>
      )}
      {problem && (
        <Callout
          tone="danger"
          icon={iconRegistry.CircleAlert}
          title={problem}
          action={
            canRetry && (
              <Button variant="outline" size="compact" onClick={() => void retry()}>
                Try again
              </Button>
            )
          }
        />
      )}
      {stale && (
        <Text as="p" role="status" tone="muted">
          Can’t reach the agent. Showing its last status.
        </Text>
      )}
      {computer?.state === 'ready' && !computer.can_control ? (
        <WatchOnly {...{ controller, snapshot, isDesktop, onStart }} />
      ) : (
        // What is refused has no next step here.
        !(problem && (!computer || computerControlDenied)) && (
          <NextStep {...{ controller, snapshot, isDesktop, onStart }} />
        )
      )}
    </ScrollArea>
  )
}

type PartProps = Omit<ComputerStatusProps, 'expansion'>

function WatchOnly({ controller, snapshot, isDesktop, onStart }: PartProps) {
  const { paused, computer, frame, starting } = snapshot
  return (
    <>
      <Text as="p" tone="muted">
        You can watch the agent’s screen. Only people who can chat with this agent can control it.
      </Text>
      <AgentComputerPreview
        {...{ computer, frame, starting, paused, onStart }}
        title={isDesktop ? 'Full desktop' : 'Agent’s browser'}
        onToggle={() => (paused ? void controller.open('browser') : controller.pause())}
      />
    </>
  )
}

function NextStep({ controller, snapshot, isDesktop, onStart }: PartProps) {
  const { computer, connecting, starting } = snapshot
  if (!computer) return <Step isWorking>Connecting to the agent’s computer…</Step>
  if (computer.state === 'ready') {
    if (connecting) return <Step isWorking>{isDesktop ? 'Opening full desktop…' : 'Opening browser view…'}</Step>
    return (
      <Step
        action={
          <Button variant="primary" onClick={() => void controller.connect()}>
            Take control
          </Button>
        }
      >
        {isDesktop ? 'The full desktop is ready.' : 'The agent’s browser is ready.'}
      </Step>
    )
  }
  if (starting || computer.state === 'starting') return <Step isWorking>The agent’s computer is starting…</Step>
  return (
    <Step
      action={
        computer.can_start ? (
          <Button variant="primary" onClick={onStart}>
            Start the agent’s computer
          </Button>
        ) : (
          <Text tone="muted">People who can chat with the agent can start the computer.</Text>
        )
      }
    >
      {computer.state === 'failed' ? 'The agent’s computer failed to start.' : 'The agent’s computer isn’t running.'}
    </Step>
  )
}

const Step = ({ isWorking, action, children }: { isWorking?: boolean; action?: ReactNode; children: ReactNode }) => (
  <div className="m-auto flex flex-col items-center gap-3 p-4 text-center text-balance">
    <Text as="p" role="status" tone={isWorking ? 'muted' : 'default'} className="flex items-center gap-2">
      {isWorking && <DotGridSpinner />}
      {children}
    </Text>
    {action}
  </div>
)
