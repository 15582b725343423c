import { Avatar as Primitive } from '@base-ui/react/avatar'
import type { ReactNode } from 'react'
import { firstGraphemes } from '#shared/graphemes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'

const sizes = {
  xs: { box: 'size-5', radius: 'rounded-ui-xs', text: 'text-[10px]' },
  sm: { box: 'size-6', radius: 'rounded-sm', text: 'text-[10px]' },
  md: { box: 'size-8', radius: 'rounded-md', text: 'text-ui-sm' },
  lg: { box: 'size-10', radius: 'rounded-lg', text: 'text-ui-md' },
}

/** Isolated, or the ring would blend with the whole window, and the window would be drawn twice in every frame. */
const disc =
  'isolate bg-selected after:absolute after:inset-0 after:rounded-[inherit] after:inset-ring after:inset-ring-line after:mix-blend-darken dark:after:mix-blend-lighten'

export type AvatarProps = PartProps<typeof Primitive.Root> & {
  src?: string | undefined
  name?: string | undefined
  fallbackIcon?: IconComponent | undefined
  fallback?: ReactNode
  iconScale?: 'default' | 'fill'
  size?: keyof typeof sizes
  shape?: 'circle' | 'rounded'
  appearance?: 'disc' | 'bare'
  imageProps?: PartProps<typeof Primitive.Image>
  decorative?: boolean
}

export function Avatar({
  src,
  name,
  fallbackIcon,
  fallback,
  iconScale = 'default',
  size = 'md',
  shape = 'circle',
  appearance = 'disc',
  imageProps,
  decorative = !name,
  className,
  ...props
}: AvatarProps) {
  const look = sizes[size]
  const accessibility = decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': name }
  const icon = fallbackIcon && (
    <Icon icon={fallbackIcon} size={size} className={iconScale === 'fill' ? 'size-3/4' : undefined} />
  )
  return (
    <Primitive.Root
      {...accessibility}
      {...props}
      className={mergeClassNames(
        'relative inline-flex shrink-0 items-center justify-center overflow-hidden align-middle select-none',
        look.box,
        shape === 'circle' ? 'rounded-full' : look.radius,
        appearance === 'disc' && disc,
        className,
      )}
    >
      {src && (
        <Primitive.Image
          alt=""
          draggable={false}
          {...imageProps}
          src={src}
          className={mergeClassNames(
            'size-full',
            appearance === 'disc' ? 'object-cover' : 'object-contain',
            imageProps?.className,
          )}
        />
      )}
      <Primitive.Fallback
        // A picture that arrives at once never flashes the initials first.
        delay={src ? 120 : undefined}
        className={mergeClassNames(
          'flex size-full items-center justify-center leading-none font-medium tracking-[0.01em] whitespace-nowrap text-fg-muted',
          look.text,
        )}
      >
        {fallback ?? <Initials name={name ?? ''} count={size === 'xs' ? 1 : 2} otherwise={icon} />}
      </Primitive.Fallback>
    </Primitive.Root>
  )
}

/** An element of its own, so that nobody counts letters behind a picture. */
function Initials({ name, count, otherwise }: { name: string; count: 1 | 2; otherwise: ReactNode }) {
  return initialsOf(name, count) || otherwise
}

/** The first letters of the first and the last word; a single word gives its own first letters. */
function initialsOf(name: string, count: 1 | 2): string {
  const words = name.split(/[\s._-]+/u).filter((word) => word !== '')
  const first = words[0]
  if (first === undefined) return ''
  const last = words.length > 1 ? words.at(-1) : undefined
  const letters =
    last && count === 2 ? [firstGraphemes(first, 1), firstGraphemes(last, 1)] : [firstGraphemes(first, count)]
  return letters.join('').toLocaleUpperCase()
}
