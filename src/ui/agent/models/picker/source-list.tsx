import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { ModelSourceIcon } from '../maker-logo.tsx'
import { type ModelSource, modelSources, sourceNames } from '../providers.ts'
import { type PlanReading, sourceDescription } from './panel-content.ts'

export interface SourceListProps {
  shown: ModelSource
  active: ModelSource
  plans: PlanReading
  /** Something is under way that belongs to the shown source. */
  locked: boolean
  onShow: (source: ModelSource) => void
}

/** Who can pay for the answers. */
export function SourceList({ shown, active, plans, locked, onShow }: SourceListProps) {
  return (
    <ul aria-label="Model source" className="flex w-44 shrink-0 flex-col gap-0.5 border-e border-line p-1.5">
      {modelSources.map((source) => (
        <li key={source}>
          {source === 'anthropic' && (
            <Text as="p" size="sm" tone="subtle" className="px-2 pt-2 pb-1">
              Subscriptions
            </Text>
          )}
          <button
            type="button"
            aria-pressed={source === shown}
            disabled={locked && source !== shown}
            onClick={() => onShow(source)}
            className={mergeClassNames(
              'flex w-full cursor-pointer items-center gap-2.5 rounded-md px-2 py-1.5 text-start transition-colors duration-hover hovered:bg-fg/5 disabled:cursor-not-allowed disabled:opacity-50 motion-reduce:transition-none',
              source === shown && 'bg-selected hovered:bg-selected',
              focusOutline,
            )}
          >
            <ModelSourceIcon source={source} size={18} />
            <span className="min-w-0 flex-1">
              <span className="flex items-center gap-1.5">
                <Text weight="medium">{sourceNames[source]}</Text>
                {source === active && (
                  <span title="In use" className="size-1.5 rounded-full bg-live">
                    <VisuallyHidden>In use</VisuallyHidden>
                  </span>
                )}
              </span>
              <Text as="span" size="sm" tone="muted" className="block truncate">
                {sourceDescription(source, plans)}
              </Text>
            </span>
          </button>
        </li>
      ))}
    </ul>
  )
}
