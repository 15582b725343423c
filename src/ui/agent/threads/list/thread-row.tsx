import type { ReactElement, ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { disabledState, focusOutlineInside } from '#ui/base/kit/core/states.ts'

/** In px. The list reckons with them before it draws a row. */
export const rowHeights = { single: 32, double: 48 }

export const threadRowId = (id: string) => `thread-row-${id}`

export interface ThreadRowProps {
  id: string
  icon: ReactNode
  title: string
  fullTitle?: string | undefined
  detail?: ReactNode
  time?: string | null | undefined
  muted?: boolean
  disabled?: boolean
  /** Stands over the time while somebody turns to the row. */
  action?: ReactNode
  /** Stays beside the row. */
  retry?: ReactNode
  /** Lets the row open a card of its own. */
  wrap?: (row: ReactElement) => ReactNode
  onOpen: () => void
}

/** One thread of the list. */
export function ThreadRow({
  id,
  icon,
  title,
  fullTitle,
  detail,
  time,
  muted,
  disabled,
  action,
  retry,
  wrap = (row) => row,
  onOpen,
}: ThreadRowProps) {
  const row = (
    <button
      type="button"
      id={threadRowId(id)}
      data-thread-row
      disabled={disabled}
      onClick={onOpen}
      className={mergeClassNames(
        'flex w-full min-w-0 cursor-pointer gap-2 rounded-md px-2 py-1.5 text-start text-ui-md transition-colors duration-hover hover:bg-surface-hover motion-reduce:transition-none',
        detail ? 'min-h-12' : 'h-8',
        muted && 'text-fg-muted',
        focusOutlineInside,
        disabledState,
      )}
    >
      <span className="flex h-5 shrink-0 items-center text-fg-subtle">{icon}</span>
      <span className="min-w-0 flex-1">
        <span dir="auto" title={fullTitle} className="block truncate">
          {title}
        </span>
        {detail && <span className="block text-ui-sm text-fg-muted">{detail}</span>}
      </span>
      {time && (
        <span
          className={mergeClassNames(
            'shrink-0 text-ui-sm leading-5 text-fg-subtle tabular-nums',
            action && 'group-focus-within/row:invisible group-hover/row:invisible',
          )}
        >
          {time}
        </span>
      )}
    </button>
  )
  return (
    <li className="group/row relative flex items-start gap-1">
      {wrap(row)}
      {action && (
        <span className="absolute end-1 top-0.5 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 [@media(hover:none)]:static [@media(hover:none)]:opacity-100">
          {action}
        </span>
      )}
      {retry && <span className="shrink-0 py-0.5">{retry}</span>}
    </li>
  )
}
