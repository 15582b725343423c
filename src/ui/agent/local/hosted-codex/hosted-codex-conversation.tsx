import { useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { HostedCodexScope } from '#bridge/local-agents.ts'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { LocalAgentClient, LocalFileAccess } from '#ui/state/local-agents/client.ts'
import { LocalConversation, type LocalConversationProps } from '../conversation/local-conversation.tsx'
import { HostedCodexRelayLink } from './relay-link.tsx'
import { useHostedThread, useNativeHistory } from './use-hosted-thread.ts'
import type { RelayPlace } from './use-thread-adoption.ts'

export interface HostedCodexConversationProps
  extends RelayPlace, Pick<LocalConversationProps, 'panel' | 'colour' | 'onOpenLink'> {
  scope: HostedCodexScope
  orletName: string
  thread: LocalConversationRecord
  /** Tells which models Codex offers here. */
  runtimeStatus: LocalAgentClient
  /** Where the connection to the agent stands. */
  relaySlot: Element | null
  /** The agent has begun to take part. */
  onLinked: () => void
}

/** Files of these conversations are kept by the host that has the conversations. */
function fileAccessFor(scope: HostedCodexScope): LocalFileAccess {
  const { attachLocalAgentFiles, importLocalAgentFile, previewLocalAgentFile, saveLocalAgentFile } = pageBridge
  return {
    ...(attachLocalAgentFiles && { attachLocalAgentFiles: (remaining) => attachLocalAgentFiles(remaining, scope) }),
    ...(importLocalAgentFile && { importLocalAgentFile: (file) => importLocalAgentFile(file, scope) }),
    ...(previewLocalAgentFile && { previewLocalAgentFile: (id) => previewLocalAgentFile(id, scope) }),
    ...(saveLocalAgentFile && { saveLocalAgentFile: (id) => saveLocalAgentFile(id, scope) }),
  }
}

const nobody: LocalConversationProps['peers'] = []

/** A conversation with Codex on this computer that a cloud agent may take part in. Its host keys it by conversation. */
export function HostedCodexConversation(props: HostedCodexConversationProps) {
  const { scope, orletName, runtimeStatus, relaySlot, onLinked, panel, colour, onOpenLink, ...place } = props
  const { client } = place
  const { thread, setThread, chooseModel } = useHostedThread(client, props.thread)
  const { history, isUnavailable, loadOlder } = useNativeHistory(client, thread)
  const [isWorking, setIsWorking] = useState(false)
  const access = useMemo(() => fileAccessFor(scope), [scope])
  const native = useMemo(
    () => (history && isUnavailable ? { ...history, active: false } : history),
    [history, isUnavailable],
  )
  return (
    <div data-local-agent-surface data-sensitive className="flex min-h-0 flex-1 flex-col">
      {relaySlot &&
        createPortal(
          <>
            {isUnavailable && (
              <Text role="status" size="sm" tone="muted" truncate>
                Could not refresh Codex history.
              </Text>
            )}
            <HostedCodexRelayLink
              {...place}
              {...{ orletName, thread }}
              active={isWorking}
              onLink={(linked) => {
                setThread(linked)
                onLinked()
              }}
            />
          </>,
          relaySlot,
        )}
      <LocalConversation
        {...{ client, access, native, panel, onOpenLink, ...(colour && { colour }) }}
        conversation={thread}
        agentName="Codex"
        peers={nobody}
        codexModels={{ client: runtimeStatus, onChoose: chooseModel }}
        onLoadNativeOlder={loadOlder}
        onWorking={setIsWorking}
      />
    </div>
  )
}
