import { lazy, Suspense } from 'react'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'

const ConversationUsagePanel = lazy(async () => ({
  default: (await import('#ui/agent/settings/usage/conversation-usage-panel.tsx')).ConversationUsagePanel,
}))

/** Answers the usage command. */
export function UsageNotice() {
  const { workspace } = useWorkspace()
  const usage = useShell((snapshot) => snapshot.usage)
  if (!usage?.open) return null
  const close = () => {
    workspace.closeUsage()
    focusComposer()
  }
  return (
    <Suspense fallback={null}>
      <ConversationUsagePanel {...usage} onRefresh={workspace.refreshUsage} onClose={close} />
    </Suspense>
  )
}
