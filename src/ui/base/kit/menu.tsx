import { Menu as HeadlessMenu } from '@base-ui/react/menu'
import type { ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { PopupLayer, type PopupContainer, type PopupPlacement } from './core/popup-layer.tsx'
import { popupMotion } from './core/states.ts'
import { IconSlot, type IconSource } from './icon-slot.tsx'
import { Icon } from './icon.tsx'
import { iconRegistry } from './icons/registry.ts'

export const Menu = HeadlessMenu.Root
export const MenuTrigger = HeadlessMenu.Trigger
export const MenuRadioGroup = HeadlessMenu.RadioGroup

const densities = {
  regular:
    '[--menu-pad:6px] [--menu-row-gap:10px] [--menu-row-min-h:var(--spacing-control-md)] [--menu-row-px:8px] [--menu-row-py:6px]',
  compact: '[--menu-pad:4px] [--menu-row-gap:6px] [--menu-row-min-h:0px] [--menu-row-px:6px] [--menu-row-py:4px]',
}

export interface MenuContentProps extends PartProps<typeof HeadlessMenu.Popup>, PopupPlacement {
  matchTriggerWidth?: boolean
  container?: PopupContainer
  density?: keyof typeof densities
}

export function MenuContent({
  side = 'bottom',
  align = 'start',
  sideOffset = 4,
  alignOffset = 0,
  collisionPadding = 8,
  collisionAvoidance,
  anchor,
  matchTriggerWidth,
  container,
  density = 'regular',
  className,
  ...props
}: MenuContentProps) {
  return (
    <PopupLayer
      parts={HeadlessMenu}
      container={container}
      {...{ side, align, sideOffset, alignOffset, collisionPadding, collisionAvoidance, anchor }}
    >
      <HeadlessMenu.Popup
        className={mergeClassNames(
          'relative flex max-h-(--available-height) max-w-[min(var(--container-popover-lg),var(--available-width))] min-w-menu flex-col overflow-y-auto overscroll-contain rounded-popup bg-menu p-(--menu-pad) text-ui-md text-fg shadow-menu outline-none',
          matchTriggerWidth && 'min-w-[max(var(--container-menu),var(--anchor-width))]',
          densities[density],
          popupMotion,
          className,
        )}
        {...props}
      />
    </PopupLayer>
  )
}

const row =
  'group/row flex min-h-(--menu-row-min-h) shrink-0 cursor-default items-center gap-(--menu-row-gap) rounded-[calc(var(--radius-popup)-var(--menu-pad))] px-(--menu-row-px) py-(--menu-row-py) outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-fg/5 data-popup-open:bg-fg/5'
const dangerRow = 'text-tone-danger data-highlighted:bg-tone-danger-subtle data-popup-open:bg-tone-danger-subtle'
const insetRow = 'ps-[calc(var(--menu-row-px)+var(--menu-row-gap)+var(--spacing-icon-md))]'

interface RowParts {
  icon?: IconSource
  /** The keys that do the same, shown as a hint. */
  shortcut?: string
}

function RowContent({ icon, shortcut, danger, children }: RowParts & { danger?: boolean; children?: ReactNode }) {
  return (
    <>
      {icon && (
        <span className={mergeClassNames('grid size-icon-md shrink-0 place-items-center', !danger && 'text-fg-muted')}>
          <IconSlot icon={icon} />
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {shortcut && (
        <kbd className="ms-[calc(12px-var(--menu-row-gap))] font-sans text-ui-sm tracking-ui-symbols text-fg-muted">
          {shortcut}
        </kbd>
      )}
    </>
  )
}

export interface MenuItemProps extends PartProps<typeof HeadlessMenu.Item>, RowParts {
  /** Lines the text up with that of rows which have an icon. */
  inset?: boolean
  tone?: 'default' | 'danger'
}

export function MenuItem({ icon, shortcut, inset, tone = 'default', className, children, ...props }: MenuItemProps) {
  const danger = tone === 'danger'
  return (
    <HeadlessMenu.Item
      className={mergeClassNames(row, danger && dangerRow, inset && !icon && insetRow, className)}
      {...props}
    >
      <RowContent icon={icon} shortcut={shortcut} danger={danger}>
        {children}
      </RowContent>
    </HeadlessMenu.Item>
  )
}

const indicatorCell = 'grid size-icon-md shrink-0 place-items-center'

export interface MenuCheckboxItemProps extends PartProps<typeof HeadlessMenu.CheckboxItem>, RowParts {}

export function MenuCheckboxItem({ icon, shortcut, className, children, ...props }: MenuCheckboxItemProps) {
  return (
    <HeadlessMenu.CheckboxItem className={mergeClassNames(row, className)} {...props}>
      <RowContent icon={icon} shortcut={shortcut}>
        {children}
      </RowContent>
      <span className={indicatorCell}>
        <HeadlessMenu.CheckboxItemIndicator>
          <Icon icon={iconRegistry.Check} />
        </HeadlessMenu.CheckboxItemIndicator>
      </span>
    </HeadlessMenu.CheckboxItem>
  )
}

export interface MenuRadioItemProps extends PartProps<typeof HeadlessMenu.RadioItem>, RowParts {}

export function MenuRadioItem({ icon, shortcut, className, children, ...props }: MenuRadioItemProps) {
  return (
    <HeadlessMenu.RadioItem className={mergeClassNames(row, className)} {...props}>
      <RowContent icon={icon} shortcut={shortcut}>
        {children}
      </RowContent>
      <span className={indicatorCell}>
        <HeadlessMenu.RadioItemIndicator>
          <svg viewBox="0 0 16 16" aria-hidden className="size-icon-md">
            <circle cx="8" cy="8" r="3" fill="currentColor" />
          </svg>
        </HeadlessMenu.RadioItemIndicator>
      </span>
    </HeadlessMenu.RadioItem>
  )
}

export function MenuGroup({ className, ...props }: PartProps<typeof HeadlessMenu.Group>) {
  return <HeadlessMenu.Group className={mergeClassNames('flex flex-col', className)} {...props} />
}

export function MenuGroupLabel({ className, ...props }: PartProps<typeof HeadlessMenu.GroupLabel>) {
  return (
    <HeadlessMenu.GroupLabel
      className={mergeClassNames(
        'px-(--menu-row-px) py-(--menu-row-py) text-ui-sm font-medium text-fg-muted select-none',
        className,
      )}
      {...props}
    />
  )
}

export interface MenuTextProps extends PartProps<'p'> {
  tone?: 'default' | 'danger'
}

export function MenuText({ tone = 'default', className, ...props }: MenuTextProps) {
  return (
    <p
      className={mergeClassNames(
        'px-(--menu-row-px) py-(--menu-row-py) text-ui-sm text-pretty',
        tone === 'danger' ? 'text-tone-danger' : 'text-fg-muted',
        className,
      )}
      {...props}
    />
  )
}

export function MenuSeparator({ className, ...props }: PartProps<typeof HeadlessMenu.Separator>) {
  return (
    <HeadlessMenu.Separator
      className={mergeClassNames('mx-(--menu-row-px) my-(--menu-pad) h-px shrink-0 bg-line-soft', className)}
      {...props}
    />
  )
}
