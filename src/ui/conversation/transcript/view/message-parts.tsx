import { type ReactNode, useSyncExternalStore } from 'react'
import { isBlank } from '#shared/checks.ts'
import type { MessagePart, TextPart } from '#shared/records/message-part.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { DataCardPart } from '../../cards/card-part.tsx'
import type { FetchMessageImage } from '../../images/attachments.tsx'
import { partsOf } from '../model/rows.ts'
import { Bubble } from './bubble.tsx'
import { ConversationNote } from './notes.tsx'
import { useTranscript } from './transcript-context.ts'
import { TranscriptMarkdown } from './transcript-markdown.tsx'

const MessageImages = lateComponent(async () => (await import('../../images/attachments.tsx')).AgentMessageImages)
const MessageAttachments = lateComponent(
  async () => (await import('../../images/attachments.tsx')).AgentMessageAttachments,
)

export interface MessagePartsProps {
  message: PresentedMessage
  /** Those that stand together in one row. */
  parts: readonly MessagePart[]
  /** The images and files of the message belong to this row. */
  showImages: boolean
  /** Somebody other than the viewer wrote it. */
  incoming?: boolean
  /** The agent's picture and name stand beside it. */
  bubble?: boolean
}

export function MessageParts({ message, parts, showImages, incoming = false, bubble = false }: MessagePartsProps) {
  const { fetchImage, renderAttachments } = useTranscript()
  const isUser = message.role === 'user'
  const hasImages = !isUser && showImages && Boolean(message.images?.length || message.localImages?.length)
  const images = hasImages && fetchImage && <AgentImages message={message} fetchImage={fetchImage} />
  const lastText = partsOf(message).findLast(({ type }) => type === 'text')?.id
  const hostViews = showImages && renderAttachments?.(message)
  return (
    <>
      {isUser && showImages && !renderAttachments && <UserAttachments message={message} />}
      {isUser && hostViews}
      {parts.map((part) => {
        if (part.type !== 'text') {
          return (
            <FallbackBoundary
              key={part.id}
              subject={part}
              fallback={'summary' in part && <Summary text={part.summary} />}
            >
              <OtherPart part={part} />
            </FallbackBoundary>
          )
        }
        const isLast = part.id === lastText
        return (
          <TextBubble
            key={part.id}
            part={part}
            message={message}
            isStreaming={isLast && message.streaming === true}
            incoming={incoming}
            bubble={bubble}
          >
            {isLast && images}
          </TextBubble>
        )
      })}
      {lastText === undefined && images && <Bubble variant="ghost">{images}</Bubble>}
      {!isUser && hostViews}
    </>
  )
}

function bubbleClass(isUser: boolean, incoming: boolean, bubble: boolean) {
  if (isUser) return incoming ? 'agent-transcript-incoming-bubble' : 'agent-transcript-user-bubble'
  return bubble && 'agent-transcript-agent-bubble'
}

const followNothing = () => () => {}

/** The text of a part. While its message streams, this alone follows it from step to step. */
function useLatestText(message: PresentedMessage, part: TextPart): string {
  const { live } = useTranscript()
  const followed = message.streaming ? live : undefined
  return useSyncExternalStore(followed?.subscribe ?? followNothing, () => {
    const latest = followed?.getSnapshot().messages.findLast(({ id }) => id === message.id)
    const latestPart = latest && partsOf(latest).find(({ id }) => id === part.id)
    return latestPart?.type === 'text' ? latestPart.text : part.text
  })
}

function TextBubble({
  part,
  message,
  isStreaming,
  incoming,
  bubble,
  children,
}: {
  part: TextPart
  message: PresentedMessage
  isStreaming: boolean
  incoming: boolean
  bubble: boolean
  /** The agent's images. */
  children: ReactNode
}) {
  const text = useLatestText(message, part)
  const isUser = message.role === 'user'
  if (isBlank(text) && !children) return null
  if (message.role === 'assistant' && part.id === 'failure' && !isBlank(text)) {
    return (
      <>
        <Text as="p" role="status" size="body" tone="danger" breakWords>
          {text}
        </Text>
        {children}
      </>
    )
  }
  return (
    <Bubble
      variant={isUser ? 'secondary' : 'ghost'}
      align={isUser && !incoming ? 'end' : 'start'}
      className={mergeClassNames(bubbleClass(isUser, incoming, bubble))}
    >
      {!isBlank(text) && <TranscriptMarkdown text={text} streaming={isStreaming} isTyped={isUser} />}
      {children && <div className="pt-3 first:pt-0">{children}</div>}
    </Bubble>
  )
}

function AgentImages({ message, fetchImage }: { message: PresentedMessage; fetchImage: FetchMessageImage }) {
  const placeholder = (
    <span role="status" aria-label="Loading image" className="shimmer-fill block h-32 w-48 rounded-lg" />
  )
  return <MessageImages message={message} fetchImage={fetchImage} fallback={placeholder} />
}

function UserAttachments({ message }: { message: PresentedMessage }) {
  const { fetchImage } = useTranscript()
  const hasImages = fetchImage && (message.images?.length || message.localImages?.length)
  if (!hasImages && !message.files?.length) return null
  return <MessageAttachments message={message} fetchImage={fetchImage} fallback={null} />
}

/** Requests and runs tell in a text what they are about. It stands here until their own view does. */
function OtherPart({ part }: { part: Exclude<MessagePart, TextPart> }) {
  const { renderRequest, renderWorkflowRun, renderWorkflowProposal, onOpenLink, libraryImages } = useTranscript()
  switch (part.type) {
    case 'model_change':
    case 'compaction':
      return <ConversationNote part={part} />
    case 'workflow_run':
      return renderWorkflowRun ? renderWorkflowRun(part) : <Summary text={part.summary} />
    case 'workflow_proposal':
      return renderWorkflowProposal ? renderWorkflowProposal(part) : <Summary text={part.summary} />
    case 'interaction':
      return renderRequest ? renderRequest({ part, onOpenLink, libraryImages }) : <Summary text={part.summary} />
    case 'card':
      return (
        <DataCardPart
          part={part}
          summary={<Summary text={part.summary} />}
          onOpenLink={onOpenLink}
          library={libraryImages}
        />
      )
    case 'tool_activity':
    case 'web_source':
      return null
  }
}

function Summary({ text }: { text: string }) {
  return (
    <Bubble variant="ghost">
      <TranscriptMarkdown text={text} />
    </Bubble>
  )
}
