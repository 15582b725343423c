import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type AttentionBucket, attentionBuckets, bucketLabels } from './attention.ts'
import { BucketDot } from './bucket-dot.tsx'
import type { AttentionDigest } from './digest.ts'
import type { InboxSummary } from './inbox-summary.ts'

export interface OverviewProps {
  counts: AttentionDigest['counts']
  filter: AttentionBucket
  onFilter: (bucket: AttentionBucket, isByMouse: boolean) => void
  /** Null while it stands elsewhere. */
  briefing: InboxSummary | null
}

export function Overview({ counts, filter, onFilter, briefing }: OverviewProps) {
  return (
    <aside aria-label="Overview" className="flex min-w-0 flex-col gap-5">
      <ul
        aria-label="Filter"
        className="m-0 grid list-none grid-cols-2 gap-0.5 p-0 @min-[36rem]/screen:grid-cols-4 @min-[48rem]/screen:grid-cols-1"
      >
        {attentionBuckets.map((bucket) => (
          <li key={bucket} className="contents">
            <button
              type="button"
              aria-pressed={bucket === filter}
              onClick={({ detail }) => onFilter(bucket, detail > 0)}
              className="flex h-9 min-w-0 cursor-pointer items-center gap-2.5 rounded-md px-3 font-medium text-fg-muted outline-none hover:bg-surface-hover focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid aria-pressed:bg-selected aria-pressed:text-fg"
            >
              <BucketDot bucket={bucket} />
              <span className="truncate">{bucketLabels[bucket]}</span>
              <span className="ms-auto font-normal tabular-nums">{counts[bucket]}</span>
            </button>
          </li>
        ))}
      </ul>
      {briefing && (
        <div className="px-3">
          <h2 className="m-0 mb-1 flex items-center gap-1.5 text-ui-sm font-medium text-fg-muted">
            {briefing.source === 'model' && <Icon icon={iconRegistry.Sparkles} size="xs" />}
            Briefing
          </h2>
          <p
            aria-live="polite"
            dir="auto"
            className="m-0 line-clamp-3 text-ui-md text-pretty wrap-anywhere @min-[48rem]/screen:line-clamp-none"
          >
            {briefing.text}
          </p>
        </div>
      )}
    </aside>
  )
}
