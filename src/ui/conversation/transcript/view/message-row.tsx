import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import type { ArrangedRow } from '../model/arrange-rows.ts'
import type { MessageRow as MessageRowRecord } from '../model/rows.ts'
import { senderOf } from '../model/senders.ts'
import { Message, MessageContent, MessageHeader, MessageStatus } from './message-layout.tsx'
import { MessageParts } from './message-parts.tsx'
import { ConversationNote } from './notes.tsx'
import { ThreadMessages } from './thread-row.tsx'
import { useTranscript } from './transcript-context.ts'

export interface MessageRowProps {
  row: MessageRowRecord
  place: Pick<ArrangedRow, 'startsMessage' | 'isIncoming' | 'isRepeatedSender'>
}

export function MessageRow({ row, place }: MessageRowProps) {
  if (row.message.role === 'system') return <SystemRow row={row} />
  if (row.message.thread_messages) return <ThreadMessagesRow row={row} messages={row.message.thread_messages} />
  return row.message.role === 'user' ? <UserRow row={row} place={place} /> : <AgentRow row={row} place={place} />
}

function SystemRow({ row: { message, parts } }: { row: MessageRowRecord }) {
  const notes = parts.filter((part) => part.type === 'model_change' || part.type === 'compaction')
  if (notes.length > 0) return notes.map((part) => <ConversationNote key={part.id} part={part} />)
  return (
    <Text as="p" size="sm" tone="muted" align="center" breakWords className="py-2">
      {message.text}
    </Text>
  )
}

function WaitingStatus({ message }: { message: PresentedMessage }) {
  return message.delivery === 'waiting' && <MessageStatus>Waiting to send</MessageStatus>
}

function ThreadMessagesRow({
  row: { message, images },
  messages,
}: {
  row: MessageRowRecord
  messages: NonNullable<PresentedMessage['thread_messages']>
}) {
  return (
    <Message>
      <WaitingStatus message={message} />
      <ThreadMessages messages={messages} />
      {images && <MessageParts message={message} parts={[]} showImages incoming />}
    </Message>
  )
}

/** "Interrupted" and the host's notice frame a message, however many rows it has. */
function AgentRow({ row: { message, parts, images }, place: { startsMessage } }: MessageRowProps) {
  const { agent, speaker, renderMessageNotice } = useTranscript()
  return (
    <Message aria-label={agent?.name ?? speaker} className="gap-1">
      {startsMessage && !agent && speaker && (
        <VisuallyHidden as="h2" className="select-none">
          {speaker}
        </VisuallyHidden>
      )}
      {startsMessage && message.interrupted && <MessageStatus>Interrupted</MessageStatus>}
      <MessageContent>
        <MessageParts message={message} parts={parts} showImages={images} bubble={Boolean(agent)} />
      </MessageContent>
      {startsMessage && renderMessageNotice?.(message)}
    </Message>
  )
}

function UserRow({
  row: { message, parts, images },
  place: { startsMessage, isIncoming, isRepeatedSender },
}: MessageRowProps) {
  const { agent, viewer, renderMessageNotice } = useTranscript()
  const hasHeader = !isRepeatedSender && startsMessage && (!viewer || isIncoming)
  const pictures = images && (message.localImages?.length || message.images?.length)
  const isBesidePicture = pictures === 1 && !message.files?.length
  return (
    <Message
      align={isIncoming ? 'start' : 'end'}
      aria-label={isIncoming || !viewer ? senderOf(message, viewer)?.name : 'You'}
      // Bubbles share their two edges with what the agent says, beside its picture.
      className={agent && !isIncoming ? 'gap-1 ps-10' : 'gap-1'}
    >
      {startsMessage && message.interrupted && <MessageStatus>Interrupted</MessageStatus>}
      {hasHeader && <SenderHeader message={message} />}
      {startsMessage && viewer && !isIncoming && (
        <VisuallyHidden as="h2" className="select-none">
          You
        </VisuallyHidden>
      )}
      <WaitingStatus message={message} />
      <MessageContent
        // A single picture stands beside the words that it belongs to.
        className={
          isBesidePicture
            ? 'flex-row items-end gap-2 in-data-[align=end]:justify-end'
            : 'gap-2 in-data-[align=end]:items-end'
        }
      >
        <MessageParts message={message} parts={parts} showImages={images} incoming={isIncoming} />
      </MessageContent>
      {startsMessage && renderMessageNotice?.(message)}
    </Message>
  )
}

function SenderHeader({ message }: { message: PresentedMessage }) {
  const { viewer } = useTranscript()
  const sender = senderOf(message, viewer)
  if (!sender) return null
  const device = message.relay_source?.device_name
  return (
    <MessageHeader title={device ? `${sender.name} on ${device}` : undefined}>
      {device ? (
        <Icon icon={iconRegistry.Laptop} tone="muted" />
      ) : (
        <Avatar size="xs" name={sender.name} src={sender.avatar_url ?? undefined} decorative />
      )}
      <span className="truncate">{sender.name}</span>
      {device && <span className="truncate font-normal text-fg-muted">· {device}</span>}
    </MessageHeader>
  )
}
