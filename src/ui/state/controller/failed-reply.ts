import { isBlank } from '#shared/checks.ts'
import type { ConversationRun, PresentedMessage } from '../conversation/types.ts'

const failurePartId = 'failure'

const tellsFailure = ({ parts }: PresentedMessage): boolean =>
  parts?.some((part) => part.type === 'text' && part.id === failurePartId && !isBlank(part.text)) ?? false

/** Shows why a run failed where its reply would stand, unless the agent has said so itself. */
export function withFailedReply(
  run: ConversationRun | null | undefined,
  messages: readonly PresentedMessage[],
): readonly PresentedMessage[] {
  if (run?.status !== 'failed' || !run.error) return messages
  const { run_id: runId, error } = run
  const own = messages.filter(({ inherited_context: inherited }) => !inherited)
  if (own.some((message) => message.role === 'assistant' && message.run_id === runId && tellsFailure(message))) {
    return messages
  }
  const shown = own.filter(({ role }) => role !== 'system')
  const last = shown.findLast(({ run_id, execution_run_id }) => run_id === runId || execution_run_id === runId)
  if (!last && shown.length > 0) return messages
  const reply: PresentedMessage = {
    id: `failed-reply:${runId}`,
    role: 'assistant',
    run_id: runId,
    text: error,
    schema_version: 1,
    parts: [{ id: failurePartId, type: 'text', text: error }],
  }
  return last ? messages.toSpliced(messages.indexOf(last) + 1, 0, reply) : [...messages, reply]
}
