import type { ReactNode, Ref } from 'react'
import { mergeClassNames } from '../kit/core/merge-class-names.ts'
import { type IconSource, IconSlot } from '../kit/icon-slot.tsx'
import { iconRegistry } from '../kit/icons/registry.ts'
import { ListItem } from '../kit/list-item.tsx'
import { onFirstClick } from './first-click.ts'
import { HoverPreview } from './hover-preview.tsx'

/**
 * For the element around a list of rows: narrow lists keep less room for actions, and the column of times widens for
 * the whole list when one row marks a longer text with `data-wake-label`.
 */
export const panelListClasses =
  '@container/panel-list [--panel-time-width:4ch] has-data-wake-label:[--panel-time-width:8ch]'

export interface PanelRowProps {
  id?: string | undefined
  icon?: IconSource | undefined
  title: string
  /** For the tooltip, when `title` is a short form. */
  fullTitle?: string | undefined
  /** The second line. */
  detail?: ReactNode
  leading?: ReactNode
  trailing?: ReactNode
  /** Puts `trailing` behind the chevron, in a column of its own. */
  trailingAfterChevron?: boolean
  /** Controls beside the row. */
  actions?: ReactNode
  /** Says what opening the row does; a chevron by default. */
  openIcon?: IconSource | null
  /** Shown beside the row while the pointer rests on it. */
  preview?: ReactNode
  selected?: boolean
  muted?: boolean
  disabled?: boolean
  ref?: Ref<Element>
  onOpen: () => void
}

/** A row of a side panel's list. */
export function PanelRow({
  id,
  icon,
  title,
  fullTitle = title,
  detail,
  leading,
  trailing,
  trailingAfterChevron = false,
  actions,
  openIcon = iconRegistry.ChevronRight,
  preview,
  selected = false,
  muted = false,
  disabled = false,
  ref,
  onOpen,
}: PanelRowProps) {
  const row = (
    <ListItem
      ref={ref}
      id={id}
      data-panel-row={id}
      density="panel"
      selected={selected}
      disabled={disabled}
      title={
        <span title={preview ? undefined : fullTitle} className={icon ? 'text-ui-md font-normal' : 'text-ui-md'}>
          {title}
        </span>
      }
      description={detail}
      leading={
        (icon || leading) && (
          <span className="flex items-center gap-2 text-fg-muted">
            {icon && <IconSlot icon={icon} />}
            {leading}
          </span>
        )
      }
      trailing={
        <>
          {!trailingAfterChevron && (
            <span className="flex items-center gap-1.5 text-ui-sm empty:hidden">{trailing}</span>
          )}
          {openIcon && (
            <span className="text-fg-subtle">
              <IconSlot icon={openIcon} size="xs" />
            </span>
          )}
          {trailingAfterChevron && (
            <span className="flex w-(--panel-time-width,4ch) justify-end text-ui-sm text-fg-subtle tabular-nums">
              {trailing}
            </span>
          )}
        </>
      }
      className={mergeClassNames(
        'min-w-0 flex-1',
        !icon && 'py-1.5',
        selected && 'bg-selected hovered:bg-selected',
        muted && 'text-fg-muted',
      )}
      onClick={onFirstClick(onOpen)}
    />
  )
  return (
    <div className="flex items-center gap-1">
      {preview ? <HoverPreview content={preview}>{row}</HoverPreview> : row}
      {actions && <div className="flex shrink-0 items-center gap-1 @max-[20rem]/panel-list:max-w-16">{actions}</div>}
    </div>
  )
}
