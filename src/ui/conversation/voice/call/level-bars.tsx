import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'

const heights = [12, 20, 26, 17]

/** The voice that is heard now. */
export function LevelBars({ level, isAgent }: { level: ReadableStore<number>; isAgent: boolean }) {
  const heard = useSyncExternalStore(level.subscribe, level.getSnapshot)
  const shown = prefersReducedMotion() ? 0 : heard
  return (
    <span aria-hidden className="flex h-7 items-center gap-0.75">
      {heights.map((height) => (
        <i
          key={height}
          className={mergeClassNames('w-0.75 rounded-full', isAgent ? 'bg-accent' : 'bg-fg-muted')}
          style={{ height: 1 + shown * (height - 4) }}
        />
      ))}
    </span>
  )
}
