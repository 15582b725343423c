import { Combobox as HeadlessCombobox } from '@base-ui/react/combobox'
import { createContext, use } from 'react'
import type { ControlSize } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { PopupLayer, slidingPopupMotion, type PopupContainer, type PopupPlacement } from './core/popup-layer.tsx'
import { popupMotion } from './core/states.ts'
import { inputClassNames } from './input.tsx'

type PopupVariant = 'suggestions' | 'picker'

const PopupVariantContext = createContext<PopupVariant>('suggestions')

export const Combobox = HeadlessCombobox.Root

export interface ComboboxInputProps extends Omit<PartProps<typeof HeadlessCombobox.Input>, 'size'> {
  size?: ControlSize
  frame?: 'field' | 'soft' | 'bare'
}

export function ComboboxInput({ size, frame, className, ...props }: ComboboxInputProps) {
  return (
    <HeadlessCombobox.Input
      className={mergeClassNames(inputClassNames({ size, variant: frame }), className)}
      {...props}
    />
  )
}

const popupVariants = {
  suggestions: `min-w-[max(var(--container-menu),var(--anchor-width))] rounded-popup bg-menu shadow-suggestions ${popupMotion}`,
  picker: `w-(--anchor-width) min-w-[calc(var(--anchor-width)+28px)] rounded-lg bg-raised shadow-lift-md ring-1 ring-fg/10 ${slidingPopupMotion}`,
}

export interface ComboboxPopupProps
  extends PartProps<typeof HeadlessCombobox.Popup>, Omit<PopupPlacement, 'collisionAvoidance'> {
  variant?: PopupVariant
  matchAnchorWidth?: boolean
  container?: PopupContainer
}

export function ComboboxPopup({
  variant = 'suggestions',
  side = 'bottom',
  align = 'start',
  sideOffset = variant === 'picker' ? 6 : 8,
  alignOffset,
  anchor,
  collisionPadding = 8,
  matchAnchorWidth,
  container,
  className,
  ...props
}: ComboboxPopupProps) {
  return (
    <PopupVariantContext value={variant}>
      <PopupLayer
        parts={HeadlessCombobox}
        container={container}
        {...{ side, align, sideOffset, alignOffset, anchor, collisionPadding }}
      >
        <HeadlessCombobox.Popup
          className={mergeClassNames(
            'flex max-h-(--available-height) max-w-(--available-width) flex-col overflow-hidden text-ui-md text-fg outline-none',
            popupVariants[variant],
            matchAnchorWidth && 'w-(--anchor-width)',
            matchAnchorWidth && variant === 'suggestions' && 'min-w-0',
            className,
          )}
          {...props}
        />
      </PopupLayer>
    </PopupVariantContext>
  )
}

export function ComboboxList({ className, ...props }: PartProps<typeof HeadlessCombobox.List>) {
  return (
    <HeadlessCombobox.List
      className={mergeClassNames(
        'relative max-h-[min(320px,var(--available-height))] min-h-0 scroll-py-1 overflow-y-auto overscroll-contain p-1 outline-none empty:hidden',
        className,
      )}
      {...props}
    />
  )
}

export function ComboboxItem({ className, ...props }: PartProps<typeof HeadlessCombobox.Item>) {
  const variant = use(PopupVariantContext)
  return (
    <HeadlessCombobox.Item
      className={mergeClassNames(
        'flex min-h-control-md cursor-pointer items-center gap-2.5 px-2 py-1.5 text-ui-md outline-none select-none data-disabled:cursor-not-allowed data-disabled:opacity-50 data-highlighted:bg-fg/5',
        variant === 'picker' ? 'rounded-sm' : 'rounded-md',
        className,
      )}
      {...props}
    />
  )
}

export function ComboboxEmpty({ className, ...props }: PartProps<typeof HeadlessCombobox.Empty>) {
  return (
    <HeadlessCombobox.Empty
      className={mergeClassNames('px-3 py-2.5 text-ui-md text-fg-muted empty:p-0', className)}
      {...props}
    />
  )
}
