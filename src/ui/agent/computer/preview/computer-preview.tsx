import { useState } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Heading, Text } from '#ui/base/kit/text.tsx'
import type { AgentComputer } from '#ui/state/api/agent-computer-records.ts'
import { machineSizeText } from './machine-texts.ts'
import { ComputerMachinesSection } from './machines-section.tsx'
import { LiveUsageTiles } from './usage-tiles.tsx'

export interface AgentComputerPreviewProps {
  computer: AgentComputer | null
  /** A local address of the latest picture. */
  frame: string | null
  starting: boolean
  paused: boolean
  title: string
  agentName?: string
  onStart: () => void
  /** Pauses the updates, or goes on with them. */
  onToggle: () => void
}

/** Still pictures of the computer's screen, and how it is doing. */
export function AgentComputerPreview({ computer, agentName, ...props }: AgentComputerPreviewProps) {
  if (!computer) return null
  const name = agentName === undefined ? 'the agent’s computer' : `${agentName}’s computer`
  const machine = computer.fleet?.machines.find(({ kind }) => kind === 'agent')
  const size = machine && machineSizeText(machine)
  if (computer.state !== 'ready') {
    return (
      <div className="flex flex-col gap-4">
        <StartPrompt {...props} computer={computer} name={agentName === undefined ? null : name} />
        {computer.fleet && <ComputerMachinesSection fleet={computer.fleet} />}
      </div>
    )
  }
  return (
    <div className="flex flex-col gap-4">
      {agentName !== undefined && (
        <div>
          <Heading level={3} size="subheading" truncate title={name}>
            {name}
          </Heading>
          <Text as="p" size="sm" tone="muted">
            Shared by all of this agent’s threads
          </Text>
          {size && (
            <Text as="p" size="sm" tone="muted">
              {size}
            </Text>
          )}
        </div>
      )}
      {computer.usage && <LiveUsageTiles usage={computer.usage} />}
      <Screen {...props} />
      {computer.fleet && <ComputerMachinesSection fleet={computer.fleet} />}
    </div>
  )
}

type ScreenProps = Pick<AgentComputerPreviewProps, 'frame' | 'paused' | 'title' | 'onToggle'>

function Screen({ frame, paused, title, onToggle }: ScreenProps) {
  const [isLarge, setIsLarge] = useState(false)
  const picture = frame && (
    <img src={frame} alt={`${title} in the agent sandbox`} className="size-full object-contain" />
  )
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-2 text-ui-compact">
        <span
          aria-hidden
          className={mergeClassNames('size-2 rounded-full bg-line-control', frame && !paused && 'bg-live')}
        />
        <span role="status" className="flex-1">
          {paused ? 'Preview paused' : frame ? 'Preview updating' : 'Waiting for the first preview'}
        </span>
        <Button variant="ghost" size="compact" onClick={onFirstClick(onToggle)}>
          {paused ? 'Resume preview' : 'Pause preview'}
        </Button>
        <IconButton
          icon={iconRegistry.Maximize2}
          label={`Expand ${title.toLowerCase()}`}
          size="compact"
          disabled={!frame}
          onClick={() => setIsLarge(true)}
        />
      </div>
      <div className="grid min-h-40 place-items-center overflow-hidden rounded-md bg-surface-sunken ring-1 ring-line-soft">
        {picture ?? <Text tone="muted">Connecting to the computer…</Text>}
      </div>
      <Dialog open={isLarge && frame !== null} onOpenChange={setIsLarge}>
        <DialogContent className="h-[85vh] w-[95vw] max-w-none">
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
          </DialogHeader>
          <DialogBody className="overflow-hidden *:absolute *:inset-0 *:p-4">{picture}</DialogBody>
        </DialogContent>
      </Dialog>
    </div>
  )
}

interface StartPromptProps extends Pick<AgentComputerPreviewProps, 'starting' | 'onStart'> {
  computer: AgentComputer
  name: string | null
}

function StartPrompt({ computer, name, starting, onStart }: StartPromptProps) {
  const isStarting = starting || computer.state === 'starting'
  const hasFailed = computer.state === 'failed'
  const title = isStarting
    ? 'Starting computer…'
    : hasFailed
      ? 'Computer stopped'
      : (name ?? 'Open the agent’s computer')
  return (
    <EmptyState
      title={title}
      description={
        isStarting
          ? 'Preparing the desktop and browser. You can keep chatting.'
          : 'A desktop and browser that this agent uses in all its threads.'
      }
      actions={
        computer.can_start ? (
          <Button
            variant="primary"
            icon={iconRegistry.Play}
            disabled={isStarting}
            focusableWhenDisabled
            onClick={onStart}
          >
            {hasFailed ? 'Try again' : 'Start computer'}
          </Button>
        ) : (
          <Text tone="muted">People who can chat with the agent can start the computer.</Text>
        )
      }
    />
  )
}
