import { type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { firstGraphemes } from '#shared/graphemes.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Bot, Check, CheckCircle2, X } from '#ui/base/kit/icons/registry.ts'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { Suggestion } from '../markup/suggestions.ts'
import { commentTime, type CommentThread, shortQuote, type ThreadComment } from './threads.ts'

const Initial = ({ name }: { name: string }) => (
  <Avatar size="xs" fallback={firstGraphemes(name.trim(), 1).toUpperCase() || '?'} decorative />
)

export interface SuggestionCardProps {
  suggestion: Suggestion
  /** Without it the person can only read. */
  onSettle: ((isAccepted: boolean) => void) | undefined
}

export function SuggestionCard({ suggestion, onSettle }: SuggestionCardProps) {
  const inserted = <ins>{shortQuote(suggestion.inserted)}</ins>
  const deleted = <del>{shortQuote(suggestion.deleted)}</del>
  const changeId = useId()
  return (
    <>
      <div className="flex min-h-6 items-center gap-2">
        <Initial name={suggestion.author} />
        <Text as="span" weight="medium" truncate className="flex-1 text-ui-compact" title={suggestion.author}>
          {suggestion.author}
        </Text>
        {onSettle && (
          <>
            <IconButton
              icon={X}
              label="Reject suggestion"
              aria-describedby={changeId}
              size="compact-xs"
              onClick={() => onSettle(false)}
            />
            <IconButton
              icon={Check}
              label="Accept suggestion"
              aria-describedby={changeId}
              size="compact-xs"
              onClick={() => onSettle(true)}
            />
          </>
        )}
      </div>
      <p id={changeId} className="ps-7 wrap-anywhere">
        {suggestion.kind === 'replace' ? (
          <>
            Replace {deleted} with {inserted}
          </>
        ) : suggestion.kind === 'insert' ? (
          <>Add {inserted}</>
        ) : (
          <>Delete {deleted}</>
        )}
      </p>
    </>
  )
}

function Comment({ comment, agentMark }: { comment: ThreadComment; agentMark: ReactNode }) {
  return (
    <div className="flex gap-2">
      <span className="mt-0.5 shrink-0">
        {comment.authorKind === 'agent' ? (
          (agentMark ?? <Avatar size="xs" fallbackIcon={Bot} decorative />)
        ) : (
          <Initial name={comment.author} />
        )}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex min-h-6 items-center gap-2">
          <Text as="span" weight="medium" truncate className="text-ui-compact" title={comment.author}>
            {comment.author}
          </Text>
          <time dateTime={comment.createdAt} className="shrink-0 text-ui-sm text-fg-subtle">
            {commentTime(comment.createdAt)}
          </time>
        </div>
        <p className="wrap-anywhere whitespace-pre-wrap">{comment.body}</p>
      </div>
    </div>
  )
}

/** Keeps what was begun and not sent when the document goes, until it is there again. */
export type CommentKeeper = object | undefined

export interface CommentFormProps {
  keptBy: CommentKeeper
  keptAs: string
  placeholder: string
  submitLabel: string
  autoFocus?: boolean
  onSubmit: (body: string) => Promise<void>
  onCancel?: (() => void) | undefined
}

export function CommentForm({
  keptBy,
  keptAs,
  placeholder,
  submitLabel,
  autoFocus = false,
  onSubmit,
  onCancel,
}: CommentFormProps) {
  const [body, setBody, forget] = useKeptState(keptBy, keptAs, () => '')
  const { pending, error, run } = useAction()
  const cancel =
    onCancel &&
    (() => {
      forget()
      onCancel()
    })

  const submit = async () => {
    const text = body.trim()
    if (text === '') return
    await run(async () => {
      await onSubmit(text)
      forget()
    }, 'Comment was not saved. Try again.')
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault()
      void submit()
    } else if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      // What was written goes only with the button.
      if (cancel && body.trim() === '') cancel()
      else (event.target as HTMLElement).blur()
    }
  }

  return (
    <form
      className="flex flex-col gap-1.5"
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <Textarea
        variant="field"
        aria-label={placeholder}
        placeholder={placeholder}
        minRows={1}
        maxRows={8}
        // The card appears because the person wants to write in it.
        // oxlint-disable-next-line jsx-a11y/no-autofocus
        autoFocus={autoFocus}
        readOnly={pending}
        value={body}
        onValueChange={setBody}
        onKeyDown={handleKey}
        className="px-2.5 py-1 text-ui-compact"
      />
      <FailureText>{error}</FailureText>
      {(cancel || body.trim() !== '' || pending) && (
        <div className="flex justify-end gap-1">
          {cancel && (
            <Button variant="quiet" size="compact-xs" disabled={pending} onClick={cancel}>
              Cancel
            </Button>
          )}
          <Button type="submit" size="compact-xs" disabled={body.trim() === '' || pending}>
            {pending ? 'Saving…' : submitLabel}
          </Button>
        </div>
      )}
    </form>
  )
}

export interface ThreadCardProps {
  thread: CommentThread
  isActive: boolean
  agentMark: ReactNode
  keptBy: CommentKeeper
  /** Without them the person can only read. */
  onReply: ((body: string) => Promise<void>) | undefined
  onResolve: (() => Promise<void>) | undefined
}

export function ThreadCard({ thread, isActive, agentMark, keptBy, onReply, onResolve }: ThreadCardProps) {
  const [wasActive, setWasActive] = useState(isActive)
  if (isActive && !wasActive) setWasActive(true)
  const { pending, error, run } = useAction()
  return (
    <div className="flex flex-col gap-2">
      {thread.comments.map((comment) => (
        <Comment key={comment.id} comment={comment} agentMark={agentMark} />
      ))}
      {/* What is written there waits for the person to come back. */}
      {wasActive && onReply && (
        <div hidden={!isActive}>
          <CommentForm
            keptBy={keptBy}
            keptAs={`reply:${thread.id}`}
            placeholder="Reply"
            submitLabel="Reply"
            onSubmit={onReply}
          />
        </div>
      )}
      {onResolve && (
        <Button
          variant="quiet"
          size="compact-xs"
          icon={CheckCircle2}
          aria-label={`Resolve thread on “${shortQuote(thread.quote)}”`}
          disabled={pending}
          onClick={() => void run(onResolve, 'The thread was not resolved. Try again.')}
          className="-ms-1.5 self-start"
        >
          Resolve thread
        </Button>
      )}
      <FailureText>{error}</FailureText>
    </div>
  )
}
