import { Toggle } from '@base-ui/react/toggle'
import { ToggleGroup as HeadlessToggleGroup } from '@base-ui/react/toggle-group'
import { createContext, use } from 'react'
import type { ControlSize } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'
import { IconSlot, type IconSource } from './icon-slot.tsx'

const variants = {
  ghost:
    'text-fg-muted not-data-pressed:hovered:bg-surface-hover not-data-pressed:hovered:text-fg not-data-pressed:pressed:bg-surface-pressed data-pressed:bg-surface-pressed data-pressed:text-fg',
  outline:
    'border-line text-fg-muted not-data-pressed:hovered:border-line-strong not-data-pressed:hovered:bg-surface-hover not-data-pressed:hovered:text-fg not-data-pressed:pressed:bg-surface-pressed data-pressed:border-fg data-pressed:bg-surface-hover data-pressed:text-fg',
  card: 'w-full flex-col items-start justify-start gap-2 rounded-lg border-line p-2 text-start text-ui-sm whitespace-normal text-fg not-data-pressed:hovered:border-line-strong not-data-pressed:hovered:bg-surface-hover data-pressed:border-fg data-pressed:bg-surface',
  plain: 'border-0 hovered:bg-selected hovered:text-fg data-pressed:bg-selected',
  tile: 'w-full flex-col gap-2 rounded-xl border-0 p-2 text-center text-ui-sm leading-label whitespace-normal text-fg hovered:bg-selected data-pressed:bg-selected',
}

type ToggleVariant = keyof typeof variants

const sizes: Record<ControlSize, string> = {
  sm: 'h-control-sm min-w-control-sm gap-1 rounded-sm px-2 text-ui-sm',
  md: 'h-control-md min-w-control-md rounded-md px-2 text-ui-md',
  lg: 'h-control-lg min-w-control-lg rounded-lg px-3 text-ui-md',
}

const plainSizes: Record<ControlSize, string> = {
  sm: 'rounded-md px-2.5 text-ui-compact leading-copy',
  md: 'rounded-lg px-2.5 leading-copy',
  lg: 'rounded-lg px-2.5 leading-copy',
}

const columnCounts = { 2: 'grid-cols-2', 3: 'grid-cols-3', 4: 'grid-cols-4' }

const isBlock = (variant: ToggleVariant) => variant === 'card' || variant === 'tile'

const GroupContext = createContext<{ variant?: ToggleVariant; size?: ControlSize }>({})

export interface ToggleGroupProps extends PartProps<typeof HeadlessToggleGroup> {
  variant?: ToggleVariant
  size?: ControlSize
  columns?: keyof typeof columnCounts
}

export function ToggleGroup({ variant = 'ghost', size = 'md', columns, className, ...props }: ToggleGroupProps) {
  return (
    <GroupContext value={{ variant, size }}>
      <HeadlessToggleGroup
        className={mergeClassNames(
          isBlock(variant) || columns
            ? 'grid w-full items-stretch gap-1'
            : 'inline-flex items-center gap-1 data-[orientation=vertical]:flex-col data-[orientation=vertical]:items-stretch',
          isBlock(variant) && 'gap-2',
          columns && columnCounts[columns],
          className,
        )}
        {...props}
      />
    </GroupContext>
  )
}

export interface ToggleGroupItemProps extends PartProps<typeof Toggle> {
  variant?: ToggleVariant
  size?: ControlSize
  icon?: IconSource
}

/** Outside a group it is a toggle button of its own. */
export function ToggleGroupItem({
  variant: ownVariant,
  size: ownSize,
  icon,
  className,
  children,
  ...props
}: ToggleGroupItemProps) {
  const group = use(GroupContext)
  const variant = ownVariant ?? group.variant ?? 'ghost'
  const size = ownSize ?? group.size ?? 'md'
  const iconOnly = icon !== undefined && (children === undefined || children === null) && !isBlock(variant)
  return (
    <Toggle
      className={mergeClassNames(
        'inline-flex shrink-0 cursor-pointer items-center justify-center gap-1.5 border border-transparent font-medium whitespace-nowrap transition-[color,background-color,border-color,scale] duration-hover ease-ui-out select-none motion-safe:pressed:scale-98 motion-reduce:transition-none',
        !isBlock(variant) && sizes[size],
        variants[variant],
        variant === 'plain' && plainSizes[size],
        iconOnly && 'px-0',
        focusOutline,
        disabledState,
        className,
      )}
      {...props}
    >
      {icon && <IconSlot icon={icon} size={size === 'sm' ? 'sm' : 'md'} />}
      {children}
    </Toggle>
  )
}
