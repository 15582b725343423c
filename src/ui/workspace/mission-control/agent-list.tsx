import { memo, useDeferredValue, useMemo } from 'react'
import { blocksOf, DrawnWhenNear } from '#ui/base/common/drawn-when-near.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type AttentionItem, bucketLabels, formatAttentionAge } from './attention.ts'
import { itemsOf } from './deck.ts'
import type { AttentionDigest } from './digest.ts'
import { MissionAvatar } from './mission-avatar.tsx'

export interface MissionAgentListProps {
  digest: AttentionDigest
  currentId: string | null
  onChoose: (agentId: string) => void
}

const noItems: readonly AttentionItem[] = []
const rowHeight = 44

/** Everybody who needs the person, else those who are done. */
export function MissionAgentList({ digest, currentId, onChoose }: MissionAgentListProps) {
  const bucket = digest.counts.needs_you > 0 ? 'needs_you' : 'done'
  const items = useDeferredValue(
    useMemo(() => itemsOf(digest, bucket), [digest, bucket]),
    noItems,
  )
  const title = bucket === 'done' ? 'Done today' : bucketLabels[bucket]
  if (items.length === 0) return null
  const now = Date.parse(digest.generatedAt)
  return (
    <section aria-label={title}>
      <h2 className="m-0 mb-2 font-semibold">{title}</h2>
      {blocksOf(items).map(({ start, rows }) => (
        <DrawnWhenNear key={start} height={rows.length * rowHeight} isNeeded={start === 0}>
          {() =>
            rows.map((item) => (
              <AgentRow
                key={item.agentId}
                item={item}
                age={formatAttentionAge(now, item.at)}
                isCurrent={item.agentId === currentId}
                onChoose={onChoose}
              />
            ))
          }
        </DrawnWhenNear>
      ))}
    </section>
  )
}

interface AgentRowProps {
  item: AttentionItem
  age: string | null
  isCurrent: boolean
  onChoose: (agentId: string) => void
}

const AgentRow = memo(function AgentRow({ item, age, isCurrent, onChoose }: AgentRowProps) {
  const { agentId, name, bucket, reasons, failed } = item
  return (
    <button
      type="button"
      aria-current={isCurrent || undefined}
      onClick={() => onChoose(agentId)}
      className="group/row flex h-11 w-full cursor-pointer items-center gap-3 border-b border-line-faint px-1 text-start outline-none [contain-intrinsic-size:auto_44px] [content-visibility:auto] hover:bg-surface-hover focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid aria-[current=true]:bg-selected"
    >
      <MissionAvatar agentId={agentId} className="size-6" />
      <span dir="auto" className="min-w-0 shrink truncate font-medium">
        {name}
      </span>
      <span
        className={mergeClassNames(
          'min-w-0 shrink-[2] truncate',
          bucket === 'needs_you' ? 'text-unread' : 'text-fg-muted',
          failed && 'text-tone-danger',
        )}
      >
        {reasons[0] ?? bucketLabels[bucket]}
      </span>
      <span className="ms-auto shrink-0 text-ui-sm text-fg-muted tabular-nums">{age}</span>
      <span
        aria-hidden
        className="flex shrink-0 items-center gap-0.5 rounded-full bg-control px-2 py-0.5 text-ui-sm text-fg-muted group-hover/row:text-fg"
      >
        Open <Icon icon={iconRegistry.ArrowRight} size="xs" />
      </span>
    </button>
  )
})
