import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { type AttentionItem, bucketLabels, formatAttentionAge } from './attention.ts'
import { MissionCardSummary } from './card/card-summary.tsx'
import { MissionAvatar } from './mission-avatar.tsx'

export interface TriageCardProps {
  item: AttentionItem
  direction: 'forward' | 'back'
  now: string
  /** There is no other card to go to. */
  isAlone: boolean
  onOpen: () => void
  onNext: () => void
  /** Absent for an agent that does not wait for the person. */
  onMarkSeen?: (() => void) | undefined
}

const fallbackOf = ({ snippet, failed }: AttentionItem) =>
  snippet ?? (failed ? 'Open the agent to see what went wrong.' : 'No reply yet.')

/** One agent: what it wants, and the ways to go on. */
export function TriageCard({ item, direction, now, isAlone, onOpen, onNext, onMarkSeen }: TriageCardProps) {
  const { agentId, name, at, failed, unread } = item
  const [title = bucketLabels[item.bucket], ...others] = item.reasons
  const age = formatAttentionAge(Date.parse(now), at)
  return (
    <article
      aria-label={`${name}: ${title}`}
      className={mergeClassNames(
        'flex flex-col rounded-xl border border-line bg-raised p-6 pt-5 shadow-composer',
        // Its buttons can be seen in a low window too.
        'h-[clamp(16rem,100dvh-19rem,27rem)] @min-[48rem]/screen:h-[clamp(16rem,100dvh-11rem,27rem)]',
        'transition-[translate,scale,opacity] duration-[220ms] ease-ui-out motion-reduce:transition-none',
        direction === 'forward'
          ? 'starting:translate-y-3 starting:scale-95 starting:opacity-60'
          : 'starting:-translate-x-6 starting:opacity-0',
      )}
    >
      <div className="flex items-center gap-4">
        <MissionAvatar agentId={agentId} className="-ms-1 size-14" />
        <div className="min-w-0 flex-1">
          <p className="m-0 flex min-w-0 items-center gap-1 text-fg-muted">
            <span dir="auto" className="truncate" title={name}>
              {name}
            </span>
            {age && at && (
              <span className="shrink-0">
                · <time dateTime={at}>{age}</time>
              </span>
            )}
            {unread && (
              <span className="size-2 shrink-0 rounded-full bg-unread forced-color-adjust-none">
                <VisuallyHidden>Unread</VisuallyHidden>
              </span>
            )}
          </p>
          <h2
            className={mergeClassNames(
              'm-0 flex items-center gap-2 text-ui-xl font-semibold tracking-ui-tight',
              failed && 'text-tone-danger',
            )}
          >
            {failed && <Icon icon={iconRegistry.AlertCircle} />}
            {title}
          </h2>
        </div>
      </div>
      {others.length > 0 && (
        <p className="m-0 mt-3 flex flex-wrap gap-1.5">
          {others.map((reason) => (
            <Badge key={reason}>{reason}</Badge>
          ))}
        </p>
      )}
      <MissionCardSummary
        key={at}
        agentId={agentId}
        label={`${name} summary`}
        fallback={fallbackOf(item)}
        className="mt-4 flex-1 text-ui-body"
      />
      <div className="flex flex-wrap items-center gap-2 pt-5">
        <Button variant="primary" onClick={onFirstClick(onOpen)}>
          Open
        </Button>
        <Button data-repeatable disabled={isAlone} onClick={onNext}>
          Next
        </Button>
        {onMarkSeen && (
          <Button variant="quiet" data-one-by-one onClick={onFirstClick(onMarkSeen)}>
            Mark seen
          </Button>
        )}
      </div>
    </article>
  )
}
