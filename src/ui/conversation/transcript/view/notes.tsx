import type { CompactionPart, ModelChangePart } from '#shared/records/message-part.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'

const useTooltip = lateCode(() => import('#ui/base/kit/tooltip.tsx'))

const compactionTexts: Record<CompactionPart['status'], string> = {
  running: 'Compacting context · This can take a few minutes',
  completed: 'Context compacted',
  failed: 'Context compaction failed',
  skipped: 'Context unchanged',
}

const line = 'flex min-h-10 w-full items-center gap-3 py-2'
const rule = <span aria-hidden className="h-px flex-1 bg-line-soft" />

/** A change in how the conversation goes on, between two rules. */
export function ConversationNote({ part }: { part: ModelChangePart | CompactionPart }) {
  if (part.type === 'compaction') return <CompactionNote status={part.status} />
  return <ModelChangeNote part={part} />
}

function ModelChangeNote({ part }: { part: ModelChangePart }) {
  const kit = useTooltip()
  const info = (
    <IconButton icon={iconRegistry.Info} label="About this model change" title="" size="xs" className="-ms-2" />
  )
  return (
    <div className={line}>
      {rule}
      <Text size="sm" tone="muted" align="center" breakWords>
        Model changed from {part.from_model} to {part.to_model}.
      </Text>
      {kit ? <kit.Tooltip content="Future replies use the selected model.">{info}</kit.Tooltip> : info}
      {rule}
    </div>
  )
}

function CompactionNote({ status }: Pick<CompactionPart, 'status'>) {
  const isRunning = status === 'running'
  const hasFailed = status === 'failed'
  return (
    <div role="status" aria-busy={isRunning} className={mergeClassNames(line, 'text-fg-muted')}>
      {rule}
      <span className="flex min-w-0 items-center gap-1.5">
        <Icon icon={hasFailed ? iconRegistry.CircleAlert : iconRegistry.Layers} size="sm" />
        <Text size="sm" tone="muted" sheen={isRunning}>
          {compactionTexts[status]}
        </Text>
      </span>
      {rule}
    </div>
  )
}
