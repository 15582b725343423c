import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { usePanelAgent } from '../panel/use-panel-agent.ts'

export function DangerZone() {
  const { agent, workspace } = usePanelAgent()
  const { sharing_version } = agent
  if (!agent.can_delete || sharing_version === undefined) return null
  return (
    <section aria-label="Danger zone" className="mx-2 mt-3 flex items-center gap-3 border-t border-line-soft pt-3">
      <Text as="p" size="sm" tone="muted" className="flex-1">
        Removes it and its conversations.
      </Text>
      <ConfirmDialog
        tone="danger"
        trigger={
          <Button variant="danger" size="compact">
            Delete agent
          </Button>
        }
        title={`Delete ${agent.name}?`}
        description="This removes the agent and its conversations from your workspace and stops its runs and automations. This cannot be undone."
        confirmLabel="Delete agent"
        pendingLabel="Deleting…"
        fallbackError="Could not delete the agent. Try again."
        onConfirm={async () => {
          await workspace.deleteAgent(agent.id, sharing_version)
          // This view has gone with the agent.
          focusComposer()
        }}
      />
    </section>
  )
}
