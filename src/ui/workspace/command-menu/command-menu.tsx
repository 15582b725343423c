import type { AgentSummary } from '#ui/state/api/records.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { buildCommandMenu, type CommandMenuInputs } from './commands.ts'
import { CommandPalette } from './palette.tsx'

export interface CommandMenuProps extends CommandMenuInputs {
  agents: readonly AgentSummary[]
  open: boolean
  onOpenChange: (open: boolean) => void
  initialQuery?: string
}

/** Leads to everything in the workspace by a few typed letters. */
export function CommandMenu({ open, onOpenChange, initialQuery, ...inputs }: CommandMenuProps) {
  const agents = new Map(inputs.agents.map((agent) => [agent.id, agent]))
  const { groups, runner } = buildCommandMenu(inputs, (id) => (
    <AgentAvatar agent={agents.get(id) ?? { id }} className="size-5" />
  ))
  return (
    <CommandPalette
      open={open}
      onOpenChange={onOpenChange}
      initialQuery={initialQuery}
      groups={groups}
      onRun={(id) => runner.get(id)?.()}
      placeholder="Jump to a Orlet or thread, or run a command…"
      emptyText="Nothing matches."
    />
  )
}
