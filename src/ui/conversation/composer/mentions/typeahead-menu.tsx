import { useEffect, useRef } from 'react'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Cloud, Globe, Laptop, Sparkles, Terminal } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import { MentionMark } from './mention-mark.tsx'
import type { TriggerPrefix } from './trigger.ts'

const browserIcons = new Map([
  ['browser-remote', Cloud],
  ['my-browser', Laptop],
])

function SuggestionMark({ suggestion }: { suggestion: ComposerSuggestion }) {
  const { source, name, agent, integration } = suggestion
  const record = agent ?? integration
  if (record) return <MentionMark record={record} sizeClass={agent ? 'size-5' : 'size-4'} />
  if (source === 'browser') return <Icon icon={browserIcons.get(name) ?? Globe} />
  return <Icon icon={source === 'skill' ? Sparkles : Terminal} />
}

function SuggestionRow({
  id,
  suggestion,
  prefix,
  isActive,
  onMark,
  onChoose,
}: {
  id: string
  suggestion: ComposerSuggestion
  prefix: TriggerPrefix
  isActive: boolean
  onMark: () => void
  onChoose: () => void
}) {
  const { agent, integration, name, display_name, description } = suggestion
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  const onlyRepeatsName = description === `@${name}`
  return (
    <div
      ref={row}
      id={id}
      role="option"
      aria-selected={isActive}
      className={mergeClassNames(
        'flex min-h-control-md cursor-default items-center gap-2.5 rounded-sm px-2 py-1',
        isActive && 'bg-fg/5',
      )}
      onMouseMove={onMark}
      onClick={onChoose}
    >
      <span className="grid size-5 shrink-0 place-items-center text-fg-muted">
        <SuggestionMark suggestion={suggestion} />
      </span>
      <WrittenText className="max-w-3/5 shrink-0 font-medium">
        {agent || integration ? display_name : prefix + name}
      </WrittenText>{' '}
      {!onlyRepeatsName && <WrittenText className="text-ui-compact text-fg-muted">{description}</WrittenText>}
    </div>
  )
}

export interface TypeaheadMenuProps {
  id: string
  heading: string
  prefix: TriggerPrefix
  suggestions: readonly ComposerSuggestion[]
  status: 'loading' | 'ready' | 'failed'
  activeIndex: number
  onMark: (index: number) => void
  onChoose: (suggestion: ComposerSuggestion) => void
  onRetry: () => void
}

const emptyTexts = {
  loading: 'Loading suggestions…',
  failed: 'Could not load suggestions.',
  ready: 'No matching suggestions.',
}

export const optionId = (menuId: string, index: number) => `${menuId}-${index}`

const showMenu = (menu: HTMLElement | null) => menu?.showPopover()

/** Stands over the composer's upper edge, or under the lower one where there is more room below. */
export function TypeaheadMenu({
  id,
  heading,
  prefix,
  suggestions,
  status,
  activeIndex,
  onMark,
  onChoose,
  onRetry,
}: TypeaheadMenuProps) {
  return (
    <div
      ref={showMenu}
      popover="manual"
      className="inset-auto my-1.5 max-h-[min(320px,calc(100%-12px))] w-[anchor-size(width)] flex-col overflow-hidden rounded-popup border-0 bg-menu p-0 text-ui-md text-fg shadow-menu transition-[opacity,translate] duration-hover ease-ui-out [position-anchor:--composer] [position-area:block-start_center] [position-try-fallbacks:flip-block] [position-try-order:most-height] open:flex motion-reduce:transition-none starting:translate-y-1 starting:opacity-0"
      // The text keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
    >
      <div className="flex shrink-0 items-baseline justify-between gap-4 px-3.5 pt-2.5 pb-1 text-ui-sm text-fg-muted">
        <span className="font-medium">{heading}</span>
        {suggestions.length > 0 && <span className="truncate text-fg-subtle">↑↓ to browse · Enter to insert</span>}
      </div>
      {suggestions.length === 0 && (
        <p role="status" className="flex min-h-control-md items-center gap-2 px-3.5 pt-1 pb-2.5 text-fg-muted">
          {emptyTexts[status]}
          {status === 'failed' && (
            <Button size="compact-xs" onClick={onRetry}>
              Retry
            </Button>
          )}
        </p>
      )}
      <ScrollArea fade="both" viewportProps={{ tabIndex: -1 }}>
        <div
          id={id}
          role="listbox"
          aria-label={heading}
          className={suggestions.length > 0 ? 'p-1.5 pt-0.5' : undefined}
        >
          {suggestions.map((suggestion, index) => (
            <SuggestionRow
              key={`${suggestion.source}:${suggestion.name}`}
              id={optionId(id, index)}
              suggestion={suggestion}
              prefix={prefix}
              isActive={index === activeIndex}
              onMark={() => onMark(index)}
              onChoose={() => onChoose(suggestion)}
            />
          ))}
        </div>
      </ScrollArea>
    </div>
  )
}
