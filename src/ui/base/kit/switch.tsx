import { Switch as HeadlessSwitch } from '@base-ui/react/switch'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'

const tracks = {
  accent: {
    base: `bg-line-control p-0.5 duration-move aria-invalid:inset-ring aria-invalid:inset-ring-tone-danger data-checked:bg-action ${focusOutline}`,
    sm: 'my-[calc((var(--text-ui-sm--line-height)-var(--spacing-icon-md))/2)] h-icon-md w-control-xs',
    md: 'my-[calc((var(--text-ui-md--line-height)-var(--spacing-icon-lg))/2)] h-icon-lg w-control-md',
  },
  neutral: {
    base: 'border border-transparent bg-track-off duration-150 outline-none focus-visible:border-focus focus-visible:ring-3 focus-visible:ring-focus/50 aria-invalid:border-tone-danger aria-invalid:ring-3 aria-invalid:ring-tone-danger/20 data-checked:bg-fg dark:aria-invalid:ring-tone-danger/40',
    sm: 'my-[calc((var(--text-ui-sm--line-height)-var(--spacing-icon-sm))/2)] h-icon-sm w-control-xs',
    md: 'my-[calc((var(--text-ui-md--line-height)-var(--spacing-icon-md)*1.15)/2)] h-[calc(var(--spacing-icon-md)*1.15)] w-control-md',
  },
}

const thumbs = {
  accent: {
    base: 'bg-thumb shadow-lift-sm duration-move data-checked:bg-action-fg',
    sm: 'data-checked:translate-x-[calc(var(--spacing-control-xs)-var(--spacing-icon-md))]',
    md: 'data-checked:translate-x-[calc(var(--spacing-control-md)-var(--spacing-icon-lg))]',
  },
  neutral: {
    base: 'bg-knob-off duration-150 data-checked:bg-bg',
    sm: 'data-checked:translate-x-[calc(var(--spacing-icon-xs)-2px)]',
    md: 'data-checked:translate-x-[calc(var(--spacing-icon-md)-2px)]',
  },
}

const thumbSizes = { sm: 'size-icon-xs', md: 'size-icon-md' }

export interface SwitchProps extends PartProps<typeof HeadlessSwitch.Root> {
  size?: 'sm' | 'md'
  tone?: 'accent' | 'neutral'
}

export function Switch({ size = 'md', tone = 'accent', className, ...props }: SwitchProps) {
  return (
    <HeadlessSwitch.Root
      className={mergeClassNames(
        'relative inline-flex shrink-0 cursor-pointer items-center rounded-full transition-[background-color,border-color,box-shadow] ease-ui-out before:absolute before:-inset-1.5 motion-reduce:transition-none',
        tracks[tone].base,
        tracks[tone][size],
        disabledState,
        className,
      )}
      {...props}
    >
      <HeadlessSwitch.Thumb
        className={mergeClassNames(
          'pointer-events-none block rounded-full transition-[translate,background-color] ease-ui-out motion-reduce:transition-none',
          thumbSizes[size],
          thumbs[tone].base,
          thumbs[tone][size],
        )}
      />
    </HeadlessSwitch.Root>
  )
}
