import { isFiniteNumber, isObject, type JsonObject } from '#shared/checks.ts'
import { lazily } from '#shared/lazily.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { focusComposer } from './composer-focus.ts'
import { ConversationNotice } from './notice.tsx'

const count = lazily(() => new Intl.NumberFormat(undefined, { notation: 'compact', maximumFractionDigits: 1 }))

/** What the conversation has used, as far as the service says. */
function usageText({ session }: JsonObject): string {
  if (!isObject(session) || !isFiniteNumber(session.input_tokens) || !isFiniteNumber(session.output_tokens))
    return 'Conversation usage is not available yet.'
  const { input_tokens: read, output_tokens: written } = session
  return `This conversation has used ${count().format(read)} input and ${count().format(written)} output tokens.`
}

/** Answers the usage command. */
export function UsageNotice() {
  const { workspace } = useWorkspace()
  const usage = useShell((snapshot) => snapshot.usage)
  if (!usage?.open) return null
  const { error, data } = usage
  const close = () => {
    workspace.closeUsage()
    focusComposer()
  }
  if (error !== null) return <ConversationNotice message={error} onDismiss={close} />
  if (data === null) return <ConversationNotice tone="status" message="Loading usage" onDismiss={close} />
  return <ConversationNotice tone="note" message={usageText(data)} onDismiss={close} />
}
