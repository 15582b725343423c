import { useSyncExternalStore } from 'react'
import { type LocalAgentRecord, readLocalConversation, readNativeConversation } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { PanelRow, panelListClasses } from '#ui/base/common/panel-row.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { conversationLabels, type LocalConversationsStore } from '#ui/state/local-agents/conversations-store.ts'
import { isSameRuntime, localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { NativeConversationsDialog } from '../native-conversations/native-conversations-dialog.tsx'

const readNativeConversations = listOf(readNativeConversation)

export interface LocalConversationsViewProps {
  client: LocalAgentClient
  agent: LocalAgentRecord
  conversations: LocalConversationsStore
  /** The person has chosen a conversation, and wants to write there. */
  onOpened: () => void
}

/** The view "Threads" of an agent of this computer. */
export function LocalConversationsView({ client, agent, conversations, onOpened }: LocalConversationsViewProps) {
  const { list, selectedId, isCreating, error } = useSyncExternalStore(
    conversations.subscribe,
    conversations.getSnapshot,
  )
  const labels = conversationLabels(list, agent.name)
  const selected = list.find(({ id }) => id === selectedId)
  const open = (opening: Promise<boolean>) => void opening.then((isOpen) => isOpen && onOpened())
  return (
    <ScrollArea autoHide className="flex-1" contentClassName="flex flex-col gap-3 px-3 pt-2 pb-3">
      <section aria-label="Agent threads" className="flex flex-col gap-3">
        {list.length === 0 ? (
          <Text as="p" tone="muted" className="px-2 py-1">
            No conversations yet.
          </Text>
        ) : (
          <ul aria-label="Conversations" className={`m-0 list-none p-0 ${panelListClasses}`}>
            {list.map(({ id, runtime }) => (
              <li key={id}>
                <PanelRow
                  title={labels.get(id) ?? ''}
                  detail={localRuntimeNames[runtime.kind]}
                  selected={id === selectedId}
                  onOpen={() => open(conversations.select(id))}
                />
              </li>
            ))}
          </ul>
        )}
        {agent.runtime.kind !== 'openclaw' && (
          <NativeConversationsDialog
            key={agent.runtime.kind}
            discover={() => ask(client, 'discover', { agentId: agent.id }, readNativeConversations)}
            open={async (use, nativeId) =>
              conversations.add(await ask(client, use, { agentId: agent.id, nativeId }, readLocalConversation))
            }
            onOpened={onOpened}
          />
        )}
        {selected && !isSameRuntime(selected.runtime, agent.runtime) && (
          <Button
            variant="outline"
            size="compact"
            className="self-start"
            busy={isCreating}
            onClick={() => open(conversations.create({ handoffFrom: selected.id }))}
          >
            Bring context to {localRuntimeNames[agent.runtime.kind]}
          </Button>
        )}
        <FailureText>{error}</FailureText>
      </section>
    </ScrollArea>
  )
}
