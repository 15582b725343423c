import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { AttentionBucket } from './attention.ts'
import './live-dot.css'

const colours: Readonly<Record<AttentionBucket, string>> = {
  needs_you: 'fill-unread',
  working: 'fill-tone-success live-dot',
  done: 'fill-fg-subtle',
  quiet: 'fill-line-strong',
}

/** The mark of a bucket. It beats where somebody works. */
export const BucketDot = ({ bucket, className }: { bucket: AttentionBucket; className?: string }) => (
  <svg aria-hidden viewBox="0 0 8 8" className={mergeClassNames('size-2 shrink-0 forced-color-adjust-none', className)}>
    <circle cx="4" cy="4" r="4" className={colours[bucket]} />
  </svg>
)
