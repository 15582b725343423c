import { Button } from '#ui/base/kit/button.tsx'
import { SettingsRow, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useOpenSettings } from '#ui/base/shell/settings-dialogs.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { ConversationModelPicker } from './conversation-model-picker.tsx'

export function ModelSettings() {
  const { data, organizationId, agent, conversationId } = usePanelHost()
  const hasConversation = useShell(({ conversation }) => conversation !== null)
  const isDisabled = useShell(({ pending, conversation }) => pending || !conversation?.canSend)
  const openPlans = useOpenSettings('subscriptions', data)
  return (
    <div className="flex flex-col gap-6">
      <SettingsSection title="Model">
        <div className="flex flex-col gap-2">
          <SettingsRow title="Model and effort" description="The same control as under the message box." />
          {hasConversation ? (
            <div className="-ms-3.5 flex items-center gap-2">
              <ConversationModelPicker
                key={JSON.stringify([organizationId, agent.id, conversationId])}
                organizationId={organizationId}
                agentId={agent.id}
                disabled={isDisabled}
              />
            </div>
          ) : (
            <Text as="p" role="status" tone="muted">
              Loading…
            </Text>
          )}
        </div>
      </SettingsSection>
      <SettingsSection title="Your plans">
        <SettingsRow
          title="Claude, ChatGPT and Grok"
          description="Sign in with your own plan to run your private agents on it."
        >
          <Button variant="outline" size="compact" onClick={openPlans}>
            Manage plans
          </Button>
        </SettingsRow>
      </SettingsSection>
    </div>
  )
}
