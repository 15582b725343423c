import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'
import { Text } from './text.tsx'

const sizes = {
  sm: {
    block: 'gap-2 p-4',
    chip: 'rounded-md border border-line bg-surface text-fg-muted',
    column: 'max-w-[44ch]',
    gap: 'gap-1',
    splitGap: 'gap-2',
    title: { size: 'md', weight: 'medium' },
  },
  md: {
    block: 'gap-3 p-6',
    chip: 'rounded-md border border-line bg-surface text-fg-muted',
    column: 'max-w-[44ch]',
    gap: 'gap-1',
    splitGap: 'gap-3',
    title: { size: 'lg', weight: 'semibold' },
  },
  lg: {
    block: 'gap-4 p-6',
    chip: 'rounded-lg bg-selected text-fg',
    column: 'max-w-96',
    gap: 'gap-2',
    splitGap: 'gap-4',
    title: { size: 'title', weight: 'medium' },
  },
} as const

export type EmptyStateProps = Omit<ComponentProps<'div'>, 'title'> & {
  icon?: IconComponent | undefined
  media?: ReactNode
  title?: ReactNode
  description?: ReactNode
  actions?: ReactNode
  size?: keyof typeof sizes
  bordered?: boolean
  split?: boolean
}

/** A centred notice in place of content: what is (or is not) here, and the next step. */
export function EmptyState({
  icon,
  media,
  title,
  description,
  actions,
  size = 'md',
  bordered = false,
  split = false,
  className,
  children,
  ...props
}: EmptyStateProps) {
  const look = sizes[size]
  const large = size === 'lg'
  const picture =
    media ??
    (icon && (
      <span className={mergeClassNames('grid size-control-md shrink-0 place-items-center', look.chip)}>
        <Icon icon={icon} />
      </span>
    ))
  return (
    <div
      {...props}
      className={mergeClassNames(
        'flex w-full grow flex-col items-center justify-center rounded-xl text-center text-fg',
        look.block,
        bordered && 'border border-dashed border-line-strong',
        className,
      )}
    >
      {!large && picture}
      {((large && picture) || isGiven(title) || isGiven(description)) && (
        <div className={mergeClassNames('flex flex-col items-center', look.column, split ? look.splitGap : look.gap)}>
          {large && picture}
          {isGiven(title) && (
            <Text as="p" {...look.title} className="text-balance">
              {title}
            </Text>
          )}
          {isGiven(description) && (
            <Text as="p" tone="muted" leading={large ? 'copy' : undefined} className="text-balance">
              {description}
            </Text>
          )}
        </div>
      )}
      {isGiven(actions) && (
        <div
          className={
            large ? 'flex w-full max-w-96 flex-col items-center gap-2.5' : 'flex flex-wrap justify-center gap-2 pt-2'
          }
        >
          {actions}
        </div>
      )}
      {children}
    </div>
  )
}

/** An empty text counts as given: the caller keeps its line. */
function isGiven(content: ReactNode) {
  return content !== undefined && content !== null && content !== false
}
