import { useMemo, useSyncExternalStore } from 'react'
import { mainConversation } from '#shared/keys.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { useDebugMode } from '#ui/state/debug-mode.ts'
import type { ConversationSelection } from '../message-image-fetchers.ts'

const useDebugCode = lateCode(
  async () => ({ ...(await import('./debug-report.ts')), ...(await import('./debug-lines.ts')) }),
  { isOptional: true },
)

const never = () => () => undefined

/** For those who look after the service and have asked for it: what goes on behind the main conversation. */
export function useDebugLines(
  messages: readonly PresentedMessage[],
  { conversations }: Pick<ApiClient, 'conversations'>,
  { organizationId, agentId, conversationId }: ConversationSelection,
): readonly PresentedMessage[] {
  const isOn = useDebugMode()?.isOn ?? false
  const isWanted = isOn && conversationId === mainConversation
  const code = useDebugCode(isWanted)
  const store = useMemo(
    () =>
      isWanted && code
        ? code.createDebugReportStore((signal) =>
            conversations.debug({ organizationId, agentId, conversationId, signal }),
          )
        : null,
    [isWanted, code, conversations, organizationId, agentId, conversationId],
  )
  const snapshot = useSyncExternalStore(store?.subscribe ?? never, () => store?.getSnapshot() ?? null)
  return useMemo(
    () => (code && snapshot ? code.withDebugLines(messages, snapshot) : messages),
    [code, snapshot, messages],
  )
}
