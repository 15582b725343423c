import { Collapsible as HeadlessCollapsible } from '@base-ui/react/collapsible'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'
import { Icon } from './icon.tsx'
import { iconRegistry } from './icons/registry.ts'

/** Without any look of the kit. */
export const HeadlessCollapsibleTrigger = HeadlessCollapsible.Trigger

export const CollapsibleRoot = HeadlessCollapsible.Root

const triggers = {
  row: 'flex min-h-control-md w-full items-center justify-between gap-2 rounded-md px-2 text-ui-md font-medium text-fg hovered:bg-surface-hover pressed:bg-surface-pressed',
  inline:
    'inline-flex items-center gap-1 rounded-sm text-start text-ui-md leading-copy font-normal text-fg-muted hovered:text-fg',
  item: 'flex w-full items-center gap-3 rounded-lg p-2 text-start text-fg',
}

export interface CollapsibleTriggerProps extends PartProps<typeof HeadlessCollapsible.Trigger> {
  chevron?: boolean
  /** `plain` has no look at all, as has a trigger with an element of its own. */
  variant?: keyof typeof triggers | 'plain'
}

export function CollapsibleTrigger({
  chevron,
  variant = 'row',
  render,
  className,
  children,
  ...props
}: CollapsibleTriggerProps) {
  if (render || variant === 'plain') {
    return (
      <HeadlessCollapsible.Trigger render={render} className={className} {...props}>
        {children}
      </HeadlessCollapsible.Trigger>
    )
  }
  return (
    <HeadlessCollapsible.Trigger
      className={mergeClassNames(
        'group/trigger cursor-pointer transition-[color,background-color] duration-hover ease-ui-out select-none motion-reduce:transition-none',
        triggers[variant],
        focusOutline,
        disabledState,
        className,
      )}
      {...props}
    >
      {children}
      {chevron && (
        <Icon
          icon={iconRegistry.ChevronRight}
          size="sm"
          className={mergeClassNames(
            'transition-[rotate] ease-ui-out group-data-panel-open/trigger:rotate-90 motion-reduce:transition-none',
            variant === 'row' ? 'text-fg-muted duration-move' : 'duration-200',
          )}
        />
      )}
    </HeadlessCollapsible.Trigger>
  )
}

const axes = {
  height: 'h-(--collapsible-panel-height) overflow-hidden data-ending-style:h-0 data-starting-style:h-0',
  width: 'w-(--collapsible-panel-width) overflow-hidden data-ending-style:w-0 data-starting-style:w-0',
}

const fading = 'transition-[height,width,opacity] data-ending-style:opacity-0 data-starting-style:opacity-0'

const timings = {
  default: `${fading} duration-move ease-ui-out`,
  transcript: `${fading} duration-200 ease-decelerate`,
  pane: 'transition-[height,width] duration-220 ease-focus',
}

export interface CollapsiblePanelProps extends PartProps<typeof HeadlessCollapsible.Panel> {
  animate?: keyof typeof axes | 'none'
  timing?: keyof typeof timings
  surface?: 'none' | 'pane'
}

export function CollapsiblePanel({
  animate = 'height',
  timing = 'default',
  surface = 'none',
  className,
  ...props
}: CollapsiblePanelProps) {
  return (
    <HeadlessCollapsible.Panel
      className={mergeClassNames(
        animate !== 'none' && [axes[animate], timings[timing], 'motion-reduce:duration-0'],
        surface === 'pane' &&
          'overflow-hidden rounded-xl bg-bg shadow-edge data-ending-style:shadow-none data-starting-style:shadow-none',
        className,
      )}
      {...props}
    />
  )
}

/** Turns while any element around it says that its panel is open. */
export function CollapsibleChevron({ className }: { className?: string }) {
  return (
    <Icon
      icon={iconRegistry.ChevronRight}
      size="sm"
      tone="muted"
      className={mergeClassNames(
        'transition-[rotate] duration-150 ease-ui-out in-data-panel-open:rotate-90 motion-reduce:transition-none',
        className,
      )}
    />
  )
}

export const Collapsible = {
  Root: CollapsibleRoot,
  Trigger: CollapsibleTrigger,
  Panel: CollapsiblePanel,
  Chevron: CollapsibleChevron,
}
