import { Select as HeadlessSelect } from '@base-ui/react/select'
import { createContext, use, type ReactNode } from 'react'
import { controlHeights, controlSizes, type ControlSize } from './core/control-sizes.ts'
import { hasContent } from './core/has-content.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { PopupLayer, type PopupContainer, type PopupPlacement } from './core/popup-layer.tsx'
import { disabledState, popupMotion } from './core/states.ts'
import { IconSlot, type IconSource } from './icon-slot.tsx'
import { Icon } from './icon.tsx'
import { iconRegistry } from './icons/registry.ts'
import { inputStyles } from './input-styles.ts'

type TriggerVariant = 'field' | 'secondary' | 'input'

const TriggerVariantContext = createContext<TriggerVariant>('field')
const IndicatorContext = createContext<'start' | 'end'>('end')

export const SelectRoot = HeadlessSelect.Root

const outline =
  'outline-none focus-visible:outline-2 focus-visible:outline-solid focus-visible:-outline-offset-1 focus-visible:outline-focus aria-invalid:outline-tone-danger'

const triggerVariants: Record<TriggerVariant, string> = {
  field: `border-line-control bg-field hover:border-fg-subtle data-popup-open:border-fg-subtle ${outline}`,
  secondary: `border-transparent bg-control font-medium hover:bg-[color-mix(in_srgb,var(--color-fg)_6%,var(--color-control))] active:bg-[color-mix(in_srgb,var(--color-fg)_11%,var(--color-control))] data-popup-open:bg-[color-mix(in_srgb,var(--color-fg)_6%,var(--color-control))] ${outline}`,
  input: `${inputStyles.base} ${inputStyles.focus} data-disabled:border-line-strong`,
}

const triggerSizes = {
  sm: 'ps-2 pe-1.5 text-ui-sm',
  md: 'ps-3 pe-2',
  lg: 'ps-3 pe-2',
}

const inputTriggerSizes = {
  sm: 'rounded-md ps-2.5 pe-2',
  md: 'rounded-lg ps-2.5 pe-2',
  lg: 'rounded-lg ps-2.5 pe-2',
}

export interface SelectTriggerLook {
  size?: ControlSize
  variant?: TriggerVariant
  shape?: 'default' | 'pill'
  block?: boolean
}

export interface SelectTriggerProps extends PartProps<typeof HeadlessSelect.Trigger>, SelectTriggerLook {}

export function SelectTrigger({
  size = 'md',
  variant = 'field',
  shape = 'default',
  block,
  className,
  children = <SelectValue />,
  ...props
}: SelectTriggerProps) {
  return (
    <TriggerVariantContext value={variant}>
      <HeadlessSelect.Trigger
        className={mergeClassNames(
          triggerVariants[variant],
          'inline-flex w-auto min-w-0 items-center justify-between gap-1.5 border text-start text-ui-md whitespace-nowrap text-fg transition-[color,background-color,border-color] duration-hover ease-ui-out select-none aria-invalid:border-tone-danger motion-reduce:transition-none',
          variant === 'input'
            ? [controlHeights[size], inputTriggerSizes[size]]
            : [controlSizes[size], triggerSizes[size]],
          shape === 'pill' && 'rounded-full',
          block && 'w-full',
          disabledState,
          className,
        )}
        // Like a switch, it can hold the focus while it is disabled, which it often is until a choice has been saved.
        render={(element, { disabled }) => (
          <button {...element} type="button" disabled={false} aria-disabled={disabled || undefined} />
        )}
        {...props}
      >
        {children}
        <HeadlessSelect.Icon className="text-fg-muted">
          <Icon icon={iconRegistry.ChevronDown} size={size === 'sm' && variant !== 'input' ? 'sm' : 'md'} />
        </HeadlessSelect.Icon>
      </HeadlessSelect.Trigger>
    </TriggerVariantContext>
  )
}

export function SelectValue({ className, ...props }: PartProps<typeof HeadlessSelect.Value>) {
  const variant = use(TriggerVariantContext)
  return (
    <HeadlessSelect.Value
      className={mergeClassNames(
        'min-w-0 truncate',
        variant !== 'secondary' && 'data-placeholder:text-fg-muted',
        className,
      )}
      {...props}
    />
  )
}

const scrollArrow = 'z-1 flex h-control-xs w-full items-center justify-center bg-menu text-fg-muted'

export interface SelectContentProps extends PartProps<typeof HeadlessSelect.Popup>, PopupPlacement {
  alignItemWithTrigger?: boolean
  inset?: 'sm' | 'md'
  indicator?: 'start' | 'end'
  container?: PopupContainer
}

export function SelectContent({
  side = 'bottom',
  align = 'start',
  sideOffset = 4,
  alignOffset = 0,
  collisionPadding = 8,
  collisionAvoidance,
  anchor,
  alignItemWithTrigger = false,
  inset = 'sm',
  indicator = 'end',
  container,
  className,
  children,
  ...props
}: SelectContentProps) {
  return (
    <PopupLayer
      parts={HeadlessSelect}
      container={container}
      {...{ side, align, sideOffset, alignOffset, collisionPadding, collisionAvoidance, anchor, alignItemWithTrigger }}
    >
      <HeadlessSelect.Popup
        className={mergeClassNames(
          'relative flex max-h-(--available-height) max-w-(--available-width) min-w-(--anchor-width) flex-col overflow-hidden rounded-popup bg-menu text-fg shadow-menu outline-none',
          popupMotion,
          className,
        )}
        {...props}
      >
        <HeadlessSelect.ScrollUpArrow className={mergeClassNames(scrollArrow, 'top-0')}>
          <Icon icon={iconRegistry.ChevronDown} size="sm" className="rotate-180" />
        </HeadlessSelect.ScrollUpArrow>
        <HeadlessSelect.List
          className={mergeClassNames(
            'relative min-h-0 scroll-py-7 overflow-y-auto overscroll-contain p-1',
            inset === 'md' && 'p-2.5',
          )}
        >
          <IndicatorContext value={indicator}>{children}</IndicatorContext>
        </HeadlessSelect.List>
        <HeadlessSelect.ScrollDownArrow className={mergeClassNames(scrollArrow, 'bottom-0')}>
          <Icon icon={iconRegistry.ChevronDown} size="sm" />
        </HeadlessSelect.ScrollDownArrow>
      </HeadlessSelect.Popup>
    </PopupLayer>
  )
}

export interface SelectItemProps extends PartProps<typeof HeadlessSelect.Item> {
  description?: ReactNode
  icon?: IconSource
}

export function SelectItem({ description, icon, className, children, ...props }: SelectItemProps) {
  const indicator = use(IndicatorContext)
  const described = hasContent(description)
  return (
    <HeadlessSelect.Item
      className={mergeClassNames(
        'flex min-h-control-md cursor-pointer items-center gap-2.5 rounded-md px-2 py-1.5 text-ui-md outline-none select-none data-disabled:cursor-not-allowed data-disabled:opacity-50 data-highlighted:bg-fg/5',
        described && 'items-start',
        className,
      )}
      {...props}
    >
      {indicator === 'start' && (
        <span className="flex h-5 w-icon-md shrink-0 items-center">
          <HeadlessSelect.ItemIndicator>
            <Icon icon={iconRegistry.Check} />
          </HeadlessSelect.ItemIndicator>
        </span>
      )}
      {icon && (
        <span className={mergeClassNames('shrink-0 text-fg-muted', described && 'mt-px')}>
          <IconSlot icon={icon} />
        </span>
      )}
      <span className="flex min-w-0 flex-1 flex-col">
        <HeadlessSelect.ItemText className="truncate">{children}</HeadlessSelect.ItemText>
        {described && <span className="text-ui-sm text-fg-muted">{description}</span>}
      </span>
      {indicator === 'end' && (
        <span className="flex h-5 w-icon-sm shrink-0 items-center">
          <HeadlessSelect.ItemIndicator>
            <Icon icon={iconRegistry.Check} size="sm" />
          </HeadlessSelect.ItemIndicator>
        </span>
      )}
    </HeadlessSelect.Item>
  )
}

export function SelectGroup({ className, ...props }: PartProps<typeof HeadlessSelect.Group>) {
  return <HeadlessSelect.Group className={mergeClassNames('flex flex-col', className)} {...props} />
}

export function SelectGroupLabel({ className, ...props }: PartProps<typeof HeadlessSelect.GroupLabel>) {
  return (
    <HeadlessSelect.GroupLabel
      className={mergeClassNames('px-2 pt-1.5 pb-1 text-ui-xs font-medium text-fg-muted select-none', className)}
      {...props}
    />
  )
}

export function SelectSeparator({ className, ...props }: PartProps<typeof HeadlessSelect.Separator>) {
  return <HeadlessSelect.Separator className={mergeClassNames('mx-2 my-1 h-px bg-line-soft', className)} {...props} />
}
