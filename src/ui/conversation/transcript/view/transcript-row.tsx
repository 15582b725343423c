import { memo, useLayoutEffect } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ArrangedRow } from '../model/arrange-rows.ts'
import type { MessageRow as MessageRowRecord, TranscriptRow as RowRecord } from '../model/rows.ts'
import { isOptimistic } from '../model/senders.ts'
import { MessageHeader } from './message-layout.tsx'
import { MessageRow } from './message-row.tsx'
import { MessageTime } from './message-time.tsx'
import { SourcesRow } from './sources-row.tsx'
import { ThreadRow } from './thread-row.tsx'
import { ToolGroup } from './tool-group.tsx'
import { useTranscript } from './transcript-context.ts'

const arrivals = { send: 'agent-transcript-send', arrive: 'agent-transcript-arrive' }

/** The rows of one answer stand close together, apart from what others say. */
function spacing({ row, isAgentSide, startsRun, isRepeatedSender }: ArrangedRow): string {
  if (row.type === 'continuation') return ''
  const above = row.time !== null ? '' : startsRun ? 'pt-4' : isAgentSide ? 'pt-1' : isRepeatedSender ? 'pt-2' : 'pt-4'
  return isAgentSide && row.type === 'message' ? `${above} pb-2` : above
}

export const TranscriptRow = memo(function TranscriptRow({ item }: { item: ArrangedRow }) {
  const { row, arrival, startsMessage } = item
  const isSent = row.type === 'message' && startsMessage && arrival === 'send' && isOptimistic(row.message)
  return (
    <div data-message-id={row.id} className={mergeClassNames(spacing(item), arrival && arrivals[arrival])}>
      {isSent && <FollowTrigger id={row.id} />}
      {row.time !== null && (
        <div className="flex justify-center py-4">
          <MessageTime time={row.time} />
        </div>
      )}
      {row.type !== 'continuation' && (
        <FallbackBoundary subject={row} fallback={row.type === 'message' && <PlainMessage row={row} />}>
          <PlacedRow item={item} />
        </FallbackBoundary>
      )}
    </div>
  )
})

/** What a message says, when its view fails. */
function PlainMessage({ row: { parts } }: { row: MessageRowRecord }) {
  const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : 'summary' in part ? part.summary : []))
  return (
    <Text as="p" size="body" breakWords className="whitespace-pre-wrap">
      {texts.join('\n\n')}
    </Text>
  )
}

/** Shows the reader where their message went. */
function FollowTrigger({ id }: { id: string }) {
  const { followEnd } = useTranscript()
  useLayoutEffect(() => followEnd.followOnce(id), [followEnd, id])
  return null
}

function PlacedRow({ item }: { item: ArrangedRow }) {
  const { agent } = useTranscript()
  const { row, isAgentSide, startsRun } = item
  if (!agent || !isAgentSide || (row.type === 'message' && row.message.role === 'system'))
    return <RowBody item={item} />
  return (
    <div className="grid grid-cols-[28px_minmax(0,1fr)] gap-x-3">
      {startsRun && (
        <>
          <span className="row-span-2 size-7 *:size-full">{agent.avatar}</span>
          <MessageHeader title={agent.title}>
            <WrittenText>{agent.name}</WrittenText>
          </MessageHeader>
        </>
      )}
      <div className={mergeClassNames('col-start-2 min-w-0', startsRun && row.type === 'message' && 'pt-1')}>
        <RowBody item={item} />
      </div>
    </div>
  )
}

function RowBody({ item }: { item: ArrangedRow }) {
  const row: RowRecord = item.row
  switch (row.type) {
    case 'message':
      return <MessageRow row={row} place={item} />
    case 'tools':
      return <ToolGroup tools={row.tools} />
    case 'sources':
      return <SourcesRow sources={row.sources} />
    case 'thread':
      return <ThreadRow thread={row.thread} />
    case 'continuation':
      return null
  }
}
