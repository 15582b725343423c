import { Button } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type AttentionBucket, bucketLabels } from './attention.ts'
import { BucketDot } from './bucket-dot.tsx'
import { itemsOf } from './deck.ts'
import type { AttentionDigest } from './digest.ts'
import type { InboxSummary } from './inbox-summary.ts'
import { MissionAvatar } from './mission-avatar.tsx'

const shownWorkers = 5

export interface ClearDeckProps {
  digest: AttentionDigest
  briefing: InboxSummary
  onOpen: (agentId: string) => void
  onShow: (bucket: AttentionBucket) => void
}

/** Nobody needs the person. */
export function ClearDeck({ digest, briefing, onOpen, onShow }: ClearDeckProps) {
  const working = itemsOf(digest, 'working')
  const { done } = digest.counts
  return (
    <div className="flex flex-1 flex-col items-center justify-center gap-6 rounded-xl border border-line-soft p-6">
      {digest.items.length === 0 ? (
        <NoAgents />
      ) : (
        <EmptyState
          icon={iconRegistry.CheckCircle2}
          title="You're clear"
          description={<span aria-live="polite">{briefing.text}</span>}
          className="grow-0 p-0"
        />
      )}
      {working.length > 0 && (
        <section aria-label="Still working" className="w-full max-w-96">
          <h3 className="m-0 mb-1 px-2.5 text-ui-sm font-medium text-fg-muted">Still working</h3>
          {working.slice(0, shownWorkers).map(({ agentId, name, reasons }) => (
            <button
              key={agentId}
              type="button"
              onClick={() => onOpen(agentId)}
              className="flex h-10 w-full cursor-pointer items-center gap-2.5 rounded-md px-2.5 text-start outline-none hover:bg-surface-hover focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid"
            >
              <MissionAvatar agentId={agentId} className="size-6" />
              <span dir="auto" className="min-w-0 truncate font-medium">
                {name}
              </span>
              <BucketDot bucket="working" />
              <span className="ms-auto max-w-1/2 shrink-0 truncate text-ui-sm text-fg-muted">
                {reasons.join(' · ')}
              </span>
            </button>
          ))}
        </section>
      )}
      {(working.length > shownWorkers || done > 0) && (
        <div className="flex flex-wrap justify-center gap-2">
          {working.length > shownWorkers && (
            <Button size="compact" onClick={() => onShow('working')}>
              See all {working.length}
            </Button>
          )}
          {done > 0 && (
            <Button size="compact" onClick={() => onShow('done')}>
              Review {done} finished today
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

export const NoAgents = () => (
  <EmptyState icon={iconRegistry.Users} title="No agents yet" description="Agents that need you will show up here." />
)

export const EmptyBucket = ({ bucket }: { bucket: AttentionBucket }) => (
  <EmptyState title={`No ${bucketLabels[bucket].toLowerCase()} agents.`} size="sm" />
)
