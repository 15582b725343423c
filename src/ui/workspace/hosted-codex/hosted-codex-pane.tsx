import { useMemo } from 'react'
import { readLocalConversation } from '#shared/local-agents/records.ts'
import { HostedCodexConversation } from '#ui/agent/local/hosted-codex/hosted-codex-conversation.tsx'
import { agentColour } from '#ui/base/avatars/agent-avatar.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { AgentSummary } from '#ui/state/api/records.ts'
import type { HostedCodexThread } from '#ui/state/controller/types.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { openOutside } from '../browser/open-outside.ts'
import { conversationTabId } from '../chrome/conversation-tab-strip.tsx'
import type { HostedCodexState } from './hosted-codex.ts'
import { hostedPanelId } from './hosted-codex-tabs.tsx'

export interface HostedCodexPaneProps {
  codex: HostedCodexState
  thread: HostedCodexThread
  agent: AgentSummary
  relaySlot: Element | null
}

/** The chosen conversation with Codex, in place of the one with the agent. */
export function HostedCodexPane({ codex, thread: chosen, agent, relaySlot }: HostedCodexPaneProps) {
  const { workspace, api } = useWorkspace()
  const data = useShell((snapshot) => snapshot.data)
  const { orletId, scope, client } = codex
  const panelId = hostedPanelId(orletId)
  const thread = useMemo(() => readLocalConversation(chosen), [chosen])
  if (!data || !thread || !pageBridge.localAgents) return null
  return (
    <HostedCodexConversation
      key={thread.id}
      {...{ api, data, orletId, scope, client, thread, relaySlot }}
      orletName={agent.name}
      colour={agentColour(agent)}
      organizationId={scope.organizationId}
      runtimeStatus={pageBridge.localAgents}
      panel={{ id: panelId, labelledBy: conversationTabId(panelId, thread.id) }}
      onLinked={() => focusComposer(orletId)}
      onOpenLink={(address) => openOutside(workspace, address)}
    />
  )
}
