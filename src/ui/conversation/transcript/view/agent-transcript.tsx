import {
  type ReactNode,
  type RefObject,
  startTransition,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type {
  DeviceActivity,
  ImageGeneration,
  PresentedMessage,
  ThreadExecution,
} from '#ui/state/conversation/types.ts'
import { agentColourProperties } from '../model/agent-colour.ts'
import type { RowBlock } from '../model/blocks.ts'
import { newestRows } from '../model/newest-rows.ts'
import { createFollowEnd } from '../scroller/follow-end.ts'
import { MessageScroller, observeFooterHeight, ScrollToEndButton } from '../scroller/message-scroller.tsx'
import { watchForOlder } from '../scroller/older-history.ts'
import { PlaceKeeper } from '../scroller/place-keeper.ts'
import { createPreviewCache } from '../sources/preview-cache.ts'
import type { FetchSourcePreview } from '../sources/preview-queue.ts'
import { EmptyConversation, LoadingConversation } from './empty-conversation.tsx'
import { LoadOlderControl, OlderFailure } from './history-notices.tsx'
import { ImageGenerationPlaceholder } from './image-generation-placeholder.tsx'
import { answererOf } from './answerer.tsx'
import { TranscriptBlock } from './transcript-block.tsx'
import { type RowOptions, TranscriptContext, useRowContext } from './transcript-context.ts'
import { useTranscriptRows } from './use-transcript-rows.ts'
import { EndOfWork, WorkingLine } from './working-line.tsx'
import './transcript.css'

const LocalDeviceTaskPreview = lateComponent(
  async () => (await import('./device-task-preview.tsx')).LocalDeviceTaskPreview,
  { isRare: true },
)

const InheritedContext = lateComponent(async () => (await import('./inherited-context.tsx')).InheritedContext, {
  isRare: true,
})

/**
 * All rows render again when one of the `RowOptions` changes. The viewer, the agent and what opens links may be made
 * anew by each render of the host; the other functions have to stay the same.
 */
export interface AgentTranscriptProps extends RowOptions {
  /** Oldest first. */
  messages: readonly PresentedMessage[]
  deviceActivities?: readonly DeviceActivity[] | undefined
  imageGenerations?: readonly ImageGeneration[] | undefined
  /** The live stream is not connected. */
  reconnecting?: boolean | undefined
  /** The first page has not arrived. */
  loading?: boolean | undefined
  /** The agent works on an answer. */
  active?: boolean | undefined
  /** What it is doing right now. */
  activity?: string | null | undefined
  workingAvatar?: ReactNode
  loadingOlder?: boolean | undefined
  hasOlderMessages?: boolean | undefined
  olderError?: string | null | undefined
  onLoadOlder?: (() => unknown) | undefined
  fetchSourcePreview?: FetchSourcePreview | undefined
  /** What other agents offer here. */
  offers?: ReactNode
  waiting?: ReactNode
  footer?: ReactNode
  notice?: ReactNode
  composer?: ReactNode
  /** A conversation that is over and can only be read. */
  historical?: boolean | undefined
  deferOffscreenHistory?: boolean | undefined
  /** For narrow panels. */
  compact?: boolean | undefined
  /** "#" and six digits. */
  agentColour?: string | null | undefined
  execution?: ThreadExecution | null | undefined
  modelLabel?: string | null | undefined
  /** The name of the scrolling region. */
  label?: string | undefined
  /** Shows unconfirmed tools at the end as running while the agent works. */
  inferRunningTools?: boolean | undefined
  /** What went wrong with a message, for those who listen. */
  noticeOf?: ((message: PresentedMessage) => string | undefined) | undefined
}

const columnWidth = { compact: 'w-[calc(100%-24px)]', wide: 'w-[min(100%-48px,var(--container-talk))]' }

/** A conversation with an agent. Its host keys it by conversation and viewer. */
export function AgentTranscript({
  messages,
  deviceActivities = [],
  imageGenerations = [],
  reconnecting = false,
  loading = false,
  active = false,
  activity = null,
  workingAvatar,
  loadingOlder = false,
  hasOlderMessages = false,
  olderError,
  onLoadOlder,
  fetchSourcePreview,
  offers,
  waiting,
  footer,
  notice,
  composer,
  historical = false,
  deferOffscreenHistory = false,
  compact = false,
  agentColour,
  execution,
  modelLabel,
  label = 'Conversation',
  inferRunningTools = true,
  noticeOf,
  ...options
}: AgentTranscriptProps) {
  const [followEnd] = useState(createFollowEnd)
  const [expandedTools] = useState(() => createSnapshotStore<ReadonlySet<string>>(new Set()))
  const previews = useMemo(
    () => (fetchSourcePreview ? createPreviewCache(fetchSourcePreview) : null),
    [fetchSourcePreview],
  )
  const answerer = answererOf({ agent: options.agent, workingAvatar, execution, modelLabel })
  const context = useRowContext({ ...options, agent: answerer.agent, followEnd, previews, expandedTools })

  const { own, inherited } = useMemo(() => splitInherited(messages), [messages])
  const allBlocks = useTranscriptRows({
    messages: own,
    viewer: context.viewer,
    isWorking: active && inferRunningTools,
    isLoading: loading,
    isDeferring: deferOffscreenHistory,
  })

  const viewport = useRef<HTMLDivElement>(null)
  const blocks = useNewestFirst(allBlocks, active)

  const hasRows = blocks.length > 0
  useLayoutEffect(() => {
    if (hasRows) followEnd.open()
  }, [hasRows, followEnd])

  const canLoadOlder = (hasOlderMessages || Boolean(olderError)) && !loadingOlder
  const loadOlder = useOlderHistory(viewport, canLoadOlder ? onLoadOlder : undefined)
  const offersOlder = (hasOlderMessages && !compact) || loadingOlder
  const width = compact ? columnWidth.compact : columnWidth.wide
  const sketches = historical ? [] : imageGenerations
  return (
    <TranscriptContext value={context}>
      <div
        data-sensitive
        className="agent-transcript-selection relative flex min-h-0 min-w-0 flex-1 flex-col"
        style={agentColourProperties(agentColour)}
      >
        <MessageScroller
          label={label}
          followEnd={followEnd}
          topFade={!compact}
          viewportRef={viewport}
          className={mergeClassNames(
            'mx-auto pb-[calc(var(--agents-transcript-footer-height,0px)+min(96px,12vh))]',
            width,
            compact ? 'pt-4' : 'pt-24',
          )}
        >
          {olderError && (!hasOlderMessages || compact) && <OlderFailure />}
          {inherited.length > 0 && <InheritedContext fallback={null} messages={inherited} />}
          {!hasRows && !offers && (loading ? <LoadingConversation /> : <EmptyConversation />)}
          <PlaceKeeper viewport={viewport} firstRowId={blocks[0]?.rows[0]?.row.id} />
          {blocks.map((block) => (
            <TranscriptBlock key={block.id} block={block} />
          ))}
          {!historical && offers && <AgentSide>{offers}</AgentSide>}
          {sketches.map(({ run_id, tool_call_id }) => (
            <AgentSide key={JSON.stringify([run_id, tool_call_id])}>
              <ImageGenerationPlaceholder />
            </AgentSide>
          ))}
          {!historical &&
            deviceActivities.map((item) => (
              <AgentSide key={`${item.run_id}:${item.tool_call_id}`}>
                <FallbackBoundary subject={item} fallback={item.text}>
                  <LocalDeviceTaskPreview
                    fallback={null}
                    activity={item}
                    reconnecting={reconnecting}
                    onOpenLink={context.onOpenLink}
                    allowRemoteImages={context.allowRemoteImages}
                  />
                </FallbackBoundary>
              </AgentSide>
            ))}
          {!historical && waiting && <AgentSide>{waiting}</AgentSide>}
          {footer}
          {notice}
        </MessageScroller>
        {offersOlder && (
          <LoadOlderControl isLoading={loadingOlder} hasFailed={Boolean(olderError)} onLoad={loadOlder} />
        )}
        <VisuallyHidden role="status">{loadingOlder && 'Loading older messages.'}</VisuallyHidden>
        <EndOfWork
          isWorking={active}
          last={own.findLast(({ role }) => role !== 'system')}
          name={answerer.agent?.name ?? context.speaker ?? 'The agent'}
          noticeOf={noticeOf}
        />
        <ScrollToEndButton
          followEnd={followEnd}
          className="bottom-[calc(var(--agents-transcript-footer-height,0px)+3.5rem)]"
        />
        <div
          ref={composer ? observeFooterHeight : null}
          className="agent-transcript-footer absolute inset-x-0 bottom-0"
        >
          <div className={mergeClassNames('relative mx-auto', width)}>
            <div className="absolute inset-x-0 bottom-full">
              <WorkingLine
                isWorking={active && !reconnecting && sketches.length === 0}
                activity={activity}
                avatar={answerer.workingAvatar}
              />
            </div>
            {composer && <div className="pb-3">{composer}</div>}
          </div>
        </div>
      </div>
    </TranscriptContext>
  )
}

/** The end of a conversation is what its reader sees first. The rest follows when that is on the screen. */
function useNewestFirst(blocks: readonly RowBlock[], isGrowing: boolean): readonly RowBlock[] {
  const [isOpen, setIsOpen] = useState(false)
  const hasRows = blocks.length > 0
  const showRest = useEffectEvent(() => {
    // Each new word would begin a transition anew, so that it took seconds.
    if (isGrowing) setIsOpen(true)
    else startTransition(() => setIsOpen(true))
  })
  useEffect(() => {
    if (!hasRows) return
    const idle = requestIdleCallback(() => showRest(), { timeout: 300 })
    return () => cancelIdleCallback(idle)
  }, [hasRows])
  return useMemo(() => (isOpen ? blocks : newestRows(blocks, innerHeight)), [isOpen, blocks])
}

function splitInherited(messages: readonly PresentedMessage[]) {
  const inherited = messages.filter(({ inherited_context }) => inherited_context)
  return {
    inherited,
    own: inherited.length === 0 ? messages : messages.filter((message) => !message.inherited_context),
  }
}

/** What does not come from a message stands in line with what the agent says. */
function AgentSide({ children }: { children: ReactNode }) {
  return <div className="ps-10 pt-3 empty:hidden">{children}</div>
}

/** Loads older messages as the reader comes near the first one. Returns what loads them at a press of a button. */
function useOlderHistory(viewport: RefObject<HTMLDivElement | null>, load: (() => unknown) | undefined): () => void {
  const loadOlder = useEffectEvent(() => {
    load?.()
    return load !== undefined
  })
  useLayoutEffect(() => (viewport.current ? watchForOlder(viewport.current, () => loadOlder()) : undefined), [viewport])

  return () => {
    viewport.current?.focus({ preventScroll: true })
    load?.()
  }
}
