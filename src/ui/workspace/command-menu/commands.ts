import type { ReactNode } from 'react'
import { mainConversation } from '#shared/keys.ts'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'
import type { IconComponent } from '#ui/base/kit/icons/define-icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { shortcutKeys } from '../shortcuts.ts'
import type { InspectorViewKey } from '#ui/agent/panel/views.ts'

export interface CommandItem {
  readonly id: string
  readonly label: string
  /** Other words by which the item is found. */
  readonly keywords?: readonly string[]
  readonly icon?: IconComponent
  /** In place of the icon. */
  readonly leading?: ReactNode
  readonly detail?: string | undefined
  /** One text a key. */
  readonly shortcut?: readonly string[]
  readonly sensitive?: boolean
}

export interface CommandGroup {
  readonly id: string
  readonly label: string
  readonly items: readonly CommandItem[]
}

/** What the menu can do. Whatever is left out is not offered. */
export interface WorkspaceCommands {
  readonly openAgent?: (agentId: string) => void
  readonly openLocalAgent?: (agentId: string) => void
  readonly openThread: (threadId: string) => void
  readonly newThread?: () => void
  readonly newOrlet?: () => void
  readonly toggleSidebar: () => void
  readonly toggleMissionControl?: () => void
  readonly toggleStore?: () => void
  readonly openSettings: () => void
  readonly showSideView?: (view: InspectorViewKey) => void
  readonly closeSidePanel?: () => void
}

interface NamedAgent {
  readonly id: string
  readonly name: string
}

export interface CommandMenuInputs {
  /** In the order of the roster. */
  readonly agents: readonly NamedAgent[]
  readonly localAgents?: readonly NamedAgent[]
  readonly selectedLocalId?: string | null | undefined
  /** The agent of the organization that is shown. */
  readonly selectedAgent: NamedAgent | null
  readonly conversationId: string
  /** Those of the selected agent. */
  readonly threads: readonly AgentThread[]
  readonly isSidePanelOpen?: boolean | undefined
  /** Whether the side panel has the view; by default it has all. */
  readonly hasSideView?: ((view: InspectorViewKey) => boolean) | undefined
  readonly isSidebarCollapsed: boolean
  readonly platform: string | undefined
  readonly commands: WorkspaceCommands
}

type Runner = ReadonlyMap<string, () => void>

export const sidePanelCommands: readonly {
  readonly view: InspectorViewKey
  readonly label: string
  readonly icon: IconComponent
  readonly keywords: readonly string[]
}[] = [
  { view: 'threads', label: 'Threads', icon: iconRegistry.MessagesSquare, keywords: ['activity', 'subagents'] },
  { view: 'automations', label: 'Automations', icon: iconRegistry.Workflow, keywords: ['routines', 'workflows'] },
  { view: 'library', label: 'Library', icon: iconRegistry.BookOpen, keywords: ['files', 'documents'] },
  {
    view: 'usage',
    label: 'Usage',
    icon: iconRegistry.ChartNoAxesCombined,
    keywords: ['cost', 'tokens', 'runs', 'spend'],
  },
  { view: 'screen', label: 'Computer', icon: iconRegistry.Computer, keywords: ['screen', 'desktop', 'sandbox'] },
  { view: 'processes', label: 'Processes', icon: iconRegistry.Terminal, keywords: ['terminal', 'computer'] },
  {
    view: 'setup',
    label: 'Setup',
    icon: iconRegistry.SlidersHorizontal,
    keywords: ['settings', 'configure', 'skills', 'instructions'],
  },
]

/** The threads beside the main conversation and the open one. */
export function otherThreads(threads: readonly AgentThread[], conversationId: string): AgentThread[] {
  return threads.filter(({ id, is_main }) => !is_main && id !== mainConversation && id !== conversationId)
}

/** An item that is offered only when something can be done with it. */
type Offer = CommandItem & { readonly run: (() => void) | undefined }

function agentOffers({ agents, selectedAgent, commands }: CommandMenuInputs, avatar: AvatarMaker): Offer[] {
  const { openAgent } = commands
  return agents.map(({ id, name }) => ({
    id: `agent:${id}`,
    label: name,
    keywords: ['agent', 'orlet'],
    leading: avatar(id),
    detail: id === selectedAgent?.id ? 'Current' : undefined,
    run: openAgent && (() => openAgent(id)),
  }))
}

function localAgentOffers(inputs: CommandMenuInputs, avatar: AvatarMaker): Offer[] {
  const { localAgents = [], selectedLocalId, commands } = inputs
  const { openLocalAgent } = commands
  return localAgents.map(({ id, name }) => ({
    id: `local-agent:${id}`,
    label: name,
    keywords: ['agent', 'orlet', 'local'],
    leading: avatar(id),
    detail: id === selectedLocalId ? 'Current' : undefined,
    sensitive: true,
    run: openLocalAgent && (() => openLocalAgent(id)),
  }))
}

function threadOffers({ selectedAgent, conversationId, threads, commands }: CommandMenuInputs): Offer[] {
  if (!selectedAgent) return []
  const main: Offer = {
    id: 'thread:main',
    label: 'Main conversation',
    keywords: ['thread', 'back'],
    icon: iconRegistry.MessageSquare,
    detail: selectedAgent.name,
    run: () => commands.openThread(mainConversation),
  }
  const others = otherThreads(threads, conversationId).map(({ id, title, kind }): Offer => ({
    id: `thread:${id}`,
    label: title || 'New thread',
    keywords: ['thread'],
    icon: kind === 'subagent' ? iconRegistry.Bot : iconRegistry.MessagesSquare,
    detail: selectedAgent.name,
    run: () => commands.openThread(id),
  }))
  return conversationId === mainConversation ? others : [main, ...others]
}

const actionOffers = ({ isSidebarCollapsed, platform, commands }: CommandMenuInputs): Offer[] => [
  {
    id: 'new-thread',
    label: 'New chat',
    keywords: ['thread', 'conversation', 'start'],
    icon: iconRegistry.MessageSquarePlus,
    run: commands.newThread,
  },
  {
    id: 'new-orlet',
    label: 'New Orlet',
    keywords: ['agent', 'create'],
    icon: iconRegistry.Plus,
    run: commands.newOrlet,
  },
  {
    id: 'toggle-sidebar',
    label: isSidebarCollapsed ? 'Show sidebar' : 'Hide sidebar',
    keywords: ['toggle', 'sidebar', 'navigation', 'agents'],
    icon: iconRegistry.PanelLeft,
    shortcut: shortcutKeys('B', platform),
    run: commands.toggleSidebar,
  },
  {
    id: 'mission-control',
    label: 'Mission Control',
    keywords: ['triage', 'inbox', 'updates'],
    icon: iconRegistry.RadioTower,
    run: commands.toggleMissionControl,
  },
  {
    id: 'store',
    label: 'Store',
    keywords: ['plugins', 'mcp', 'integrations'],
    icon: iconRegistry.Blocks,
    run: commands.toggleStore,
  },
  {
    id: 'settings',
    label: 'Open settings',
    keywords: ['preferences', 'appearance', 'theme'],
    icon: iconRegistry.Settings2,
    run: commands.openSettings,
  },
]

function sidePanelOffers({ isSidePanelOpen, hasSideView = () => true, commands }: CommandMenuInputs): Offer[] {
  const { showSideView, closeSidePanel } = commands
  if (!showSideView) return []
  const existing = sidePanelCommands.filter(({ view }) => hasSideView(view))
  const views = existing.map(({ view, label, icon, keywords }): Offer => ({
    id: `side:${view}`,
    label,
    icon,
    keywords: ['side panel', 'tab', ...keywords],
    run: () => showSideView(view),
  }))
  const close: Offer = {
    id: 'side:close',
    label: 'Close side panel',
    keywords: ['hide', 'tab'],
    icon: iconRegistry.X,
    run: isSidePanelOpen ? closeSidePanel : undefined,
  }
  return [...views, close]
}

export type AvatarMaker = (agentId: string) => ReactNode

/** Everything that can be reached from here, and what each item does, by its id. */
export function buildCommandMenu(
  inputs: CommandMenuInputs,
  avatar: AvatarMaker,
): { readonly groups: readonly CommandGroup[]; readonly runner: Runner } {
  const runner = new Map<string, () => void>()
  const groupOf = (id: string, label: string, offers: readonly Offer[]): CommandGroup => ({
    id,
    label,
    items: offers.flatMap(({ run, ...item }) => {
      if (!run) return []
      runner.set(item.id, run)
      return [item]
    }),
  })
  const groups = [
    groupOf('agents', 'Orlets', agentOffers(inputs, avatar)),
    groupOf('local-agents', 'Local Orlets', localAgentOffers(inputs, avatar)),
    groupOf('threads', 'Recent threads', threadOffers(inputs)),
    groupOf('actions', 'Actions', actionOffers(inputs)),
    groupOf('side-panel', 'Side panel', sidePanelOffers(inputs)),
  ]
  return { groups: groups.filter(({ items }) => items.length > 0), runner }
}
