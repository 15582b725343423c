import { memo, type ReactNode, useCallback, useRef } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { Suggestion } from '../markup/suggestions.ts'
import { CommentForm, type CommentKeeper, SuggestionCard, ThreadCard } from './comment-cards.tsx'
import type { DocumentSurface, SurfaceSnapshot } from './document-surface.ts'
import { type CommentActions, type CommentThread, shortQuote } from './threads.ts'
import { type RailItem, useRail } from './use-rail.ts'

/** A comment that is being written. */
export interface CommentDraft {
  readonly id: string
  readonly quote: string
}

interface RailCard extends RailItem {
  readonly suggestion?: Suggestion
  readonly thread?: CommentThread
  readonly draft?: CommentDraft
}

export interface RailCards {
  readonly items: readonly RailCard[]
  /** Their text is gone. */
  readonly detached: readonly CommentThread[]
}

type CardSources = Pick<SurfaceSnapshot, 'suggestions' | 'anchors'> & {
  readonly threads: readonly CommentThread[]
  readonly draft: CommentDraft | null
}

export function cardsOf({ suggestions, anchors, threads, draft }: CardSources): RailCards {
  const open = new Map(threads.filter(({ resolved }) => !resolved).map((thread) => [thread.id, thread]))
  const items: RailCard[] = suggestions.map((suggestion) => ({
    id: suggestion.id,
    keys: [suggestion.key],
    suggestion,
  }))
  for (const [id, keys] of anchors) {
    const thread = open.get(id)
    if (id === draft?.id) items.push({ id, keys, draft })
    else if (thread) items.push({ id, keys, thread })
  }
  // Whoever writes a comment goes on, also when somebody else has taken its text away.
  if (draft && !anchors.has(draft.id)) items.push({ id: draft.id, keys: [], draft })
  return { items, detached: [...open.values()].filter(({ id }) => !anchors.has(id) && id !== draft?.id) }
}

export interface DocumentRailProps {
  surface: DocumentSurface
  suggestions: readonly Suggestion[]
  cards: RailCards
  activeId: string | null
  onChoose: (id: string) => void
  canSettle: boolean
  /** Without them the person can only read. */
  comments: CommentActions | undefined
  agentMark: ReactNode
  keptBy: CommentKeeper
  onDraftClosed: () => void
}

/** What others say about the text, beside it. */
export function DocumentRail({
  surface,
  suggestions,
  cards,
  activeId,
  onChoose,
  canSettle,
  ...more
}: DocumentRailProps) {
  const rail = useRef<HTMLDivElement>(null)
  useRail(surface, rail, cards.items, activeId)
  return (
    <div
      role="group"
      aria-label="Suggestions and comments"
      // Who presses Tab in the text and writes on would settle every suggestion with the next space.
      tabIndex={0}
      className={`min-w-0 rounded-popup text-ui-compact ${focusOutline}`}
    >
      {suggestions.length > 1 && (
        <div className="mb-2 flex items-center gap-1">
          <span className="flex-1 ps-3 text-fg-muted">{`${suggestions.length} suggestions`}</span>
          {canSettle && (
            <>
              <Button variant="quiet" size="compact-xs" onClick={() => surface.settle(false)}>
                Reject all
              </Button>
              <Button variant="quiet" size="compact-xs" onClick={() => surface.settle(true)}>
                Accept all
              </Button>
            </>
          )}
        </div>
      )}
      <div ref={rail} className="relative flex flex-col gap-2 @min-[40rem]/document:min-h-(--rail-height,0)">
        {cards.items.map(({ id, suggestion, thread, draft }) => (
          <Card
            key={id}
            {...more}
            id={id}
            suggestion={suggestion}
            thread={thread}
            draft={draft}
            isActive={id === activeId}
            surface={surface}
            canSettle={canSettle}
            onChoose={onChoose}
            className={cards.items.length > manyCards ? `${placedCard} ${drawnWhenSeen}` : placedCard}
          />
        ))}
      </div>
      {cards.detached.length > 0 && (
        <section aria-label="On removed text" className="mt-4 flex flex-col gap-2">
          <Text as="h3" size="sm" tone="muted" className="ps-3">
            On removed text
          </Text>
          {cards.detached.map((thread) => (
            <Card
              key={thread.id}
              {...more}
              id={thread.id}
              thread={thread}
              isActive={thread.id === activeId}
              surface={surface}
              canSettle={canSettle}
              onChoose={onChoose}
            />
          ))}
        </section>
      )}
    </div>
  )
}

interface CardProps extends Omit<RailCard, 'keys'>, Omit<DocumentRailProps, 'suggestions' | 'cards' | 'activeId'> {
  isActive: boolean
  className?: string
}

/** Most stay as they are while the person writes. */
const Card = memo(function Card({ id, suggestion, thread, draft, isActive, className = '', ...props }: CardProps) {
  const { surface, canSettle, comments, agentMark, keptBy, onChoose, onDraftClosed } = props
  const settle = useCallback((isAccepted: boolean) => surface.settle(isAccepted, id), [surface, id])
  return (
    <article
      aria-label={thread && `Comments on “${shortQuote(thread.quote)}”`}
      data-card={className ? id : undefined}
      data-active={isActive || undefined}
      // Not before the button is up again: an active card grows, and its buttons would move away under the pointer.
      onClick={() => onChoose(id)}
      onFocus={({ target }) => target.matches(':focus-visible') && onChoose(id)}
      className={`rounded-popup border border-line-soft py-2 ps-3 pe-2 ${className}`}
    >
      {suggestion && <SuggestionCard suggestion={suggestion} onSettle={canSettle ? settle : undefined} />}
      {thread && (
        <ThreadCard
          thread={thread}
          isActive={isActive}
          agentMark={agentMark}
          keptBy={keptBy}
          onReply={comments && ((body) => comments.reply(id, body))}
          onResolve={
            comments &&
            (async () => {
              await comments.setResolved(id, true)
              surface.removeComment(id)
            })
          }
        />
      )}
      {draft && comments && (
        <div className="flex flex-col gap-2">
          <p className="border-s-2 border-line-strong ps-2 wrap-anywhere text-fg-muted">{shortQuote(draft.quote)}</p>
          <CommentForm
            keptBy={keptBy}
            keptAs={`comment:${id}`}
            placeholder="Add a comment"
            submitLabel="Comment"
            autoFocus={isActive}
            onSubmit={async (body) => {
              await comments.createThread({ ...draft, body })
              onDraftClosed()
            }}
            onCancel={() => {
              surface.removeComment(id)
              onDraftClosed()
            }}
          />
        </div>
      )}
    </article>
  )
})

const manyCards = 40
const drawnWhenSeen = '[content-visibility:auto] [contain-intrinsic-height:auto_60px]'
const placedCard =
  'bg-bg transition-[top,translate] duration-move motion-reduce:transition-none data-active:z-1 data-active:border-line data-active:bg-raised data-active:shadow-composer @min-[40rem]/document:absolute @min-[40rem]/document:inset-x-0 @min-[40rem]/document:top-(--card-top,0) @min-[40rem]/document:data-active:-translate-x-2'
