import type { ComponentProps } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'

const tones = {
  neutral: {
    soft: 'bg-surface-hover text-fg-muted',
    outline: 'border-line text-fg-muted',
    dot: 'bg-fg-subtle',
  },
  strong: { soft: 'bg-selected text-fg', outline: 'border-line text-fg', dot: 'bg-fg' },
  accent: { soft: 'bg-brand text-brand-fg', outline: 'border-brand text-fg', dot: 'bg-brand-fg' },
  success: {
    soft: 'bg-tone-success-subtle text-tone-success',
    outline: 'border-line text-tone-success',
    dot: 'bg-tone-success',
  },
  warning: {
    soft: 'bg-tone-warning-subtle text-tone-warning',
    outline: 'border-line text-tone-warning',
    dot: 'bg-tone-warning',
  },
  danger: {
    soft: 'bg-tone-danger-subtle text-tone-danger',
    outline: 'border-line text-tone-danger',
    dot: 'bg-tone-danger',
  },
  info: { soft: 'bg-tone-info-subtle text-tone-info', outline: 'border-line text-tone-info', dot: 'bg-tone-info' },
}

const sizes = {
  sm: { box: 'h-badge-sm rounded-ui-xs px-1.5 text-ui-xs', marked: 'ps-1' },
  md: { box: 'h-badge-md rounded-md px-2 text-ui-sm', marked: 'ps-1.5' },
}

const pill = 'rounded-full bg-inverse text-inverse-fg shadow-lift-md ring ring-inverse-fg/20'

export type BadgeProps = ComponentProps<'span'> & {
  tone?: keyof typeof tones
  /** `tag` floats over other content: the same dark pill for every tone. */
  variant?: 'soft' | 'outline' | 'tag'
  size?: keyof typeof sizes
  icon?: IconComponent | undefined
  dot?: boolean
}

export function Badge({
  tone = 'neutral',
  variant = 'soft',
  size = 'md',
  icon,
  dot = false,
  className,
  children,
  ...props
}: BadgeProps) {
  return (
    <span
      {...props}
      className={mergeClassNames(
        'inline-flex max-w-full shrink-0 items-center gap-1 border border-transparent align-middle font-medium whitespace-nowrap tabular-nums',
        'outline-none focus-visible:border-focus focus-visible:ring-3 focus-visible:ring-focus/50',
        sizes[size].box,
        (icon || dot) && sizes[size].marked,
        variant === 'soft' || variant === 'outline' ? tones[tone][variant] : pill,
        className,
      )}
    >
      {dot && <span aria-hidden className={mergeClassNames('size-1.5 shrink-0 rounded-full', tones[tone].dot)} />}
      {icon && <Icon icon={icon} size="xs" />}
      <span className="truncate">{children}</span>
    </span>
  )
}

const dots = { live: 'bg-live', danger: 'bg-tone-danger', info: 'bg-unread' }

export type StatusDotProps = ComponentProps<'span'> & { tone?: keyof typeof dots; placement?: 'inline' | 'corner' }

export function StatusDot({ tone = 'live', placement = 'inline', className, ...props }: StatusDotProps) {
  return (
    <span
      aria-hidden
      {...props}
      className={mergeClassNames(
        'pointer-events-none inline-block size-2.5 shrink-0 rounded-full ring-[1.5px] ring-thumb/50',
        dots[tone],
        placement === 'corner' && 'absolute -top-0.5 -right-0.5',
        className,
      )}
    />
  )
}
