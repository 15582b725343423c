import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import { conversationLabels, type LocalConversationsStore } from '#ui/state/local-agents/conversations-store.ts'
import { CloudAgentRequiredNotice } from '../../panel/cloud-agent-notice.tsx'
import { LocalRoutines } from '../routines/local-routines.tsx'
import { useSelectedConversation } from './selected-conversation.ts'

export interface LocalAutomationsViewProps {
  store: LocalAgentWorkspaceStore
  agent: LocalAgentRecord
  conversations: LocalConversationsStore
}

/** The view "Automations" of an agent of this computer. */
export function LocalAutomationsView({ store, agent, conversations }: LocalAutomationsViewProps) {
  const conversation = useSelectedConversation(conversations)
  const labels = conversationLabels(conversations.getSnapshot().list, agent.name)
  return (
    <div className="flex flex-col gap-5 pt-2">
      <LocalRoutines
        client={store.client}
        keptBy={store}
        conversation={conversation}
        conversations={[...labels].map(([value, label]) => ({ value, label }))}
      />
      <SettingsSection title="Workflows" className="px-2">
        <CloudAgentRequiredNotice>Save and run workflows with a cloud agent.</CloudAgentRequiredNotice>
      </SettingsSection>
    </div>
  )
}
