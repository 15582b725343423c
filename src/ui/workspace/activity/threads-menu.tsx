import { type CSSProperties, useState } from 'react'
import { counted } from '#ui/base/common/counted.ts'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Network } from '#ui/base/kit/icons/registry.ts'
import { Popover, PopoverPopup, PopoverTitle, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { useHeaderPillAnchor } from '../chrome/header-pill-bar.tsx'
import {
  type OpenState,
  openThreadsOf,
  type OpenThread,
  type ThreadRecord,
  threadsSummary,
  threadWords,
} from './open-rows.ts'

const shownRows = 6

export interface ThreadsMenuProps {
  rows: readonly ThreadRecord[]
  /** How many avatars the button shows. */
  limit?: number
  onOpen: (row: ThreadRecord) => void
  onOpenAll: () => void
}

/** The threads in which there is something left to do. */
export function ThreadsMenu({ rows, limit = 3, onOpen, onOpenAll }: ThreadsMenuProps) {
  const [isOpen, setIsOpen] = useState(false)
  const anchor = useHeaderPillAnchor()
  const open = openThreadsOf(rows)
  if (open.length === 0) {
    // Else it would come up by itself with the next thread.
    if (isOpen) setIsOpen(false)
    return null
  }
  const summary = threadsSummary(open)
  const after = (action: () => void) => () => {
    setIsOpen(false)
    action()
  }
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger
        render={
          <Button
            variant="floating"
            title={summary}
            aria-label={summary}
            className="h-8 shrink-0 gap-1.5 rounded-full bg-bg px-1.5 text-ui-compact shadow-popover-faint"
          />
        }
      >
        <span className="flex -space-x-1.5">
          {open.slice(0, limit).map(({ id, state }, index) => (
            <ThreadAvatar key={id} state={state} style={{ zIndex: limit - index }} />
          ))}
        </span>
        {open.length > limit && <span className="pe-1 tabular-nums">{open.length}</span>}
      </PopoverTrigger>
      <PopoverPopup
        anchor={anchor ?? undefined}
        sideOffset={8}
        size="auto"
        className="max-h-(--available-height) w-80 gap-0 overflow-y-auto overscroll-contain p-1.5"
      >
        <PopoverTitle render={<VisuallyHidden as="h2" />}>{summary}</PopoverTitle>
        <nav aria-label="Threads" className="flex flex-col">
          {open.slice(0, shownRows).map((row, index) => (
            <ThreadMenuRow key={row.id} row={row} index={index} onOpen={after(() => onOpen(row))} />
          ))}
          <button type="button" onClick={after(onOpenAll)} className={mergeClassNames(rowLook, 'text-fg-muted')}>
            {open.length > shownRows ? counted(open.length - shownRows, 'more thread') : 'All threads'}
          </button>
        </nav>
      </PopoverPopup>
    </Popover>
  )
}

const rowLook = mergeClassNames(
  'flex min-w-0 cursor-pointer gap-2.5 rounded-md px-2 py-1.5 text-start transition-colors duration-hover hover:bg-surface-hover motion-reduce:transition-none',
  focusOutlineInside,
)

function ThreadMenuRow({ row, index, onOpen }: { row: OpenThread; index: number; onOpen: () => void }) {
  const { age, model, detail, tooltip } = threadWords(row, useMinuteClock())
  return (
    <div
      style={{ transitionDelay: `${index * 30}ms` }}
      className="flex flex-col transition-[opacity,translate] duration-move ease-ui-out motion-reduce:transition-none starting:-translate-y-1 starting:opacity-0"
    >
      <button
        type="button"
        title={tooltip}
        data-active={row.state === 'working' || undefined}
        onClick={onOpen}
        className={rowLook}
      >
        <ThreadAvatar state={row.state} />
        <span className="min-w-0 flex-1">
          <span className="flex gap-2">
            <span dir="auto" className="min-w-0 flex-1 truncate font-medium">
              {row.title}
            </span>
            <span className="shrink-0 text-ui-sm text-fg-subtle tabular-nums">{age}</span>
          </span>
          <span className="block truncate text-ui-sm text-fg-muted">{model}</span>
          <span className="block truncate text-ui-sm text-fg-muted">{detail}</span>
        </span>
      </button>
    </div>
  )
}

function ThreadAvatar({ state, style }: { state: OpenState; style?: CSSProperties }) {
  return (
    <span
      aria-hidden
      style={style}
      className="relative grid size-5 shrink-0 place-items-center rounded-full bg-surface-sunken text-fg-muted ring-2 ring-bg"
    >
      <Icon icon={Network} size="xs" />
      {state === 'working' && (
        <span className="absolute inset-0 animate-ui-turn rounded-full border-[1.5px] border-transparent border-t-live motion-reduce:animate-none" />
      )}
      {state === 'needs_you' && (
        <span className="absolute -end-0.5 -top-0.5 size-2 rounded-full bg-tone-warning ring-2 ring-bg" />
      )}
    </span>
  )
}
