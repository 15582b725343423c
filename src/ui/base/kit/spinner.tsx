import type { ComponentProps } from 'react'
import { type IconSize, iconSizes } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import { VisuallyHidden } from './text.tsx'

export type SpinnerProps = ComponentProps<'span'> & { size?: IconSize; label?: string | null }

/** A turning ring. With a null label it is decoration beside a text that already says what is going on. */
export function Spinner({ size = 'md', label = 'Loading', className, ...props }: SpinnerProps) {
  const accessibility = label === null ? { 'aria-hidden': true } : { role: 'status' }
  return (
    <span
      {...accessibility}
      {...props}
      className={mergeClassNames('inline-flex shrink-0 items-center justify-center align-middle', className)}
    >
      <span
        aria-hidden
        className={mergeClassNames(
          'animate-ui-spin rounded-full border-line border-t-current motion-reduce:animate-spinner-pulse',
          iconSizes[size],
          size === 'xs' || size === 'sm' ? 'border-[1.5px]' : 'border-2',
        )}
      />
      {label !== null && <VisuallyHidden>{label}</VisuallyHidden>}
    </span>
  )
}
