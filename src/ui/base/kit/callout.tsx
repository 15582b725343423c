import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'

const tones = {
  neutral: { tint: 'border-line bg-surface', ink: 'text-fg', icon: 'text-fg-muted' },
  info: { tint: 'border-tone-info/20 bg-tone-info-subtle', ink: 'text-tone-info', icon: 'text-tone-info' },
  success: {
    tint: 'border-tone-success/20 bg-tone-success-subtle',
    ink: 'text-tone-success',
    icon: 'text-tone-success',
  },
  warning: {
    tint: 'border-tone-warning/20 bg-tone-warning-subtle',
    ink: 'text-tone-warning',
    icon: 'text-tone-warning',
  },
  danger: { tint: 'border-tone-danger/20 bg-tone-danger-subtle', ink: 'text-tone-danger', icon: 'text-tone-danger' },
}

export type CalloutProps = Omit<ComponentProps<'div'>, 'title'> & {
  tone?: keyof typeof tones
  fill?: 'tint' | 'card' | 'bare'
  icon?: IconComponent | undefined
  title?: ReactNode
  description?: ReactNode
  action?: ReactNode
}

export function Callout({
  tone = 'neutral',
  fill = 'tint',
  icon,
  title,
  description,
  action,
  className,
  children,
  ...props
}: CalloutProps) {
  const colours = tones[tone]
  // Without the tint the text itself has to carry the tone.
  const titleInk = fill === 'bare' ? colours.ink : 'text-fg'
  const boxes = { tint: colours.tint, card: 'border-line bg-raised', bare: 'border-transparent bg-transparent px-0' }
  return (
    <div
      role={tone === 'danger' ? 'alert' : undefined}
      {...props}
      className={mergeClassNames(
        'grid w-full items-center gap-x-3 rounded-lg border px-3 py-2 text-start text-ui-md text-fg',
        action ? 'grid-cols-[minmax(0,1fr)_auto]' : 'grid-cols-1',
        boxes[fill],
        className,
      )}
    >
      <div className="flex min-w-0 gap-2">
        {icon && (
          <span className={mergeClassNames('flex h-[1lh] items-center', colours.icon)}>
            <Icon icon={icon} />
          </span>
        )}
        <div className="flex min-w-0 flex-1 flex-col gap-0.5">
          {title && <div className={mergeClassNames('font-medium', titleInk)}>{title}</div>}
          {description && <div className="text-pretty wrap-anywhere text-fg-muted">{description}</div>}
          {children}
        </div>
      </div>
      {action && <div className="flex items-center gap-1">{action}</div>}
    </div>
  )
}
