import { Popover as HeadlessPopover } from '@base-ui/react/popover'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { PopupLayer, slidingPopupMotion, type PopupContainer, type PopupPlacement } from './core/popup-layer.tsx'
import { popupMotion } from './core/states.ts'

export const Popover = HeadlessPopover.Root
export const PopoverTrigger = HeadlessPopover.Trigger

const widths = {
  sm: 'w-popover-sm',
  md: 'w-popover-md',
  lg: 'w-popover-lg',
  panel: 'w-popover-panel',
  split: 'w-popover-split',
  auto: 'w-auto',
}

const paddings = {
  none: 'gap-0 overflow-hidden p-0',
  md: 'gap-2.5 p-2.5',
  lg: 'gap-5 px-6 py-5',
}

export interface PopoverPopupProps extends PartProps<typeof HeadlessPopover.Popup>, PopupPlacement {
  size?: keyof typeof widths
  variant?: 'default' | 'composer'
  /** This and the next three apply to the composer variant only. */
  padding?: keyof typeof paddings
  radius?: 'lg' | 'panel'
  fill?: 'page' | 'card'
  elevation?: 'panel' | 'menu'
  /** A fixed height that clips its content, for popovers that scroll inside. */
  tall?: boolean
  arrow?: boolean
  container?: PopupContainer
  keepMounted?: boolean
}

export function PopoverPopup({
  side = 'bottom',
  align = 'center',
  alignOffset = 0,
  arrow,
  sideOffset = arrow ? 10 : 6,
  collisionPadding = 8,
  collisionAvoidance,
  anchor,
  size = 'md',
  variant = 'default',
  padding = 'md',
  radius = 'lg',
  fill = 'page',
  elevation = 'panel',
  tall,
  container,
  keepMounted,
  className,
  children,
  ...props
}: PopoverPopupProps) {
  const card = fill === 'card'
  return (
    <PopupLayer
      parts={HeadlessPopover}
      container={container}
      keepMounted={keepMounted}
      {...{ side, align, sideOffset, alignOffset, collisionPadding, collisionAvoidance, anchor }}
    >
      <HeadlessPopover.Popup
        className={mergeClassNames(
          'flex max-w-[calc(100vw-32px)] flex-col gap-1.5 rounded-popup bg-menu p-3 text-ui-md text-fg shadow-menu outline-none',
          popupMotion,
          widths[size],
          variant === 'composer' && [
            'leading-copy',
            slidingPopupMotion,
            paddings[padding],
            radius === 'panel' ? 'rounded-popup-panel' : 'rounded-lg',
            card && 'bg-surface',
            card && elevation === 'panel' && 'shadow-popover-panel',
          ],
          tall &&
            'h-[min(var(--spacing-popover-tall),var(--available-height))] max-w-(--available-width) overflow-hidden',
          className,
        )}
        {...props}
      >
        {arrow && <Arrow />}
        {children}
      </HeadlessPopover.Popup>
    </PopupLayer>
  )
}

function Arrow() {
  return (
    <HeadlessPopover.Arrow className="size-2 rotate-45 border-line bg-menu data-[side=bottom]:-top-[5px] data-[side=bottom]:border-s data-[side=bottom]:border-t data-[side=left]:-right-[5px] data-[side=left]:border-e data-[side=left]:border-t data-[side=right]:-left-[5px] data-[side=right]:border-s data-[side=right]:border-b data-[side=top]:-bottom-[5px] data-[side=top]:border-e data-[side=top]:border-b" />
  )
}

const titleVariants = {
  heading: 'text-ui-md text-fg',
  label: 'ps-2 text-ui-sm font-medium text-fg-muted',
}

export interface PopoverTitleProps extends PartProps<typeof HeadlessPopover.Title> {
  weight?: 'semibold' | 'medium'
  variant?: keyof typeof titleVariants
}

export function PopoverTitle({ weight = 'semibold', variant = 'heading', className, ...props }: PopoverTitleProps) {
  return (
    <HeadlessPopover.Title
      className={mergeClassNames(
        weight === 'semibold' ? 'font-semibold' : 'font-medium',
        titleVariants[variant],
        className,
      )}
      {...props}
    />
  )
}
