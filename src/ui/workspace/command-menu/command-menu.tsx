import { useEffect, useEffectEvent } from 'react'
import type { AgentSummary } from '#ui/state/api/records.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { buildCommandMenu, type CommandMenuInputs } from './commands.ts'
import { filterCommandGroups } from './matching.ts'
import { CommandPalette } from './palette.tsx'
import type { EarlyKeys } from './typed-keys.ts'

export interface CommandMenuProps extends CommandMenuInputs {
  agents: readonly AgentSummary[]
  open: boolean
  onOpenChange: (open: boolean) => void
  /** Typed before the menu was there. */
  earlyKeys: EarlyKeys
}

/** Leads to everything in the workspace by a few typed letters. */
export function CommandMenu({ open, onOpenChange, earlyKeys, ...inputs }: CommandMenuProps) {
  const agents = new Map(inputs.agents.map((agent) => [agent.id, agent]))
  const { groups, runner } = buildCommandMenu(inputs, (id) => (
    <AgentAvatar agent={agents.get(id) ?? { id }} className="size-5" />
  ))
  const { letters, isEntered } = earlyKeys
  const chosen = open && isEntered ? filterCommandGroups(groups, letters)[0]?.items[0]?.id : undefined
  const runChosen = useEffectEvent((id: string) => {
    onOpenChange(false)
    runner.get(id)?.()
  })
  useEffect(() => {
    if (chosen !== undefined) runChosen(chosen)
  }, [chosen])
  return (
    <CommandPalette
      open={open && chosen === undefined}
      onOpenChange={onOpenChange}
      initialQuery={letters}
      groups={groups}
      onRun={(id) => runner.get(id)?.()}
      placeholder="Jump to an Orlet or thread, or run a command…"
      emptyText="Nothing matches."
    />
  )
}
