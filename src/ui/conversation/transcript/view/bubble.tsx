import type { ComponentProps } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'

const variants = {
  default: 'bg-surface',
  secondary: 'bg-selected',
  muted: 'bg-surface text-fg-muted',
  tinted: 'bg-tone-info-subtle',
  outline: 'border border-line',
  raised: 'bg-raised shadow-edge',
  ghost: 'w-full max-w-full rounded-none p-0',
  destructive: 'bg-tone-danger-subtle text-tone-danger',
}

export type BubbleProps = ComponentProps<'div'> & { variant?: keyof typeof variants; align?: 'start' | 'end' }

/** The frame of something that is said. */
export function Bubble({ variant = 'default', align = 'start', className, ...props }: BubbleProps) {
  return (
    <div
      {...props}
      className={mergeClassNames(
        'w-fit max-w-4/5 min-w-0 rounded-xl px-3.5 py-2 text-ui-body',
        variants[variant],
        align === 'end' && 'self-end',
        className,
      )}
    />
  )
}
