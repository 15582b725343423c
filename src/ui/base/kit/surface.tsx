import type { ElementType } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PolymorphicProps } from './core/polymorphic.ts'

const tones = {
  default: 'bg-bg',
  raised: 'bg-surface',
  sunken: 'bg-surface-sunken',
  muted: 'bg-selected',
  faint: 'bg-selected/60',
  window: 'bg-window',
  clear: 'bg-transparent',
  card: 'bg-[color:var(--card-fill,var(--color-surface))]',
  canvas: 'bg-canvas bg-grain contrast-more:bg-none forced-colors:bg-none',
}

const paddings = {
  none: 'p-0',
  xs: 'p-1',
  sm: 'p-1.5',
  md: 'p-2',
  lg: 'p-3',
  xl: 'p-4',
  xxl: 'p-5',
  x3: 'p-6',
}

const radii = {
  none: 'rounded-none',
  md: 'rounded-md',
  lg: 'rounded-lg',
  xl: 'rounded-xl',
  xxl: 'rounded-xxl',
  full: 'rounded-full',
}

const edges = {
  'block-start': 'border-t',
  'block-end': 'border-b',
  'inline-start': 'border-s',
  'inline-end': 'border-e',
}

const elevations = {
  none: '',
  edge: 'shadow-edge',
  sm: 'shadow-lift-sm',
  md: 'shadow-lift-md',
  lg: 'shadow-lift-lg',
}

type OwnSurfaceProps = {
  tone?: keyof typeof tones
  padding?: keyof typeof paddings
  radius?: keyof typeof radii
  bordered?: boolean | keyof typeof edges
  borderTone?: 'default' | 'faint'
  elevation?: keyof typeof elevations
  className?: string
}

export type SurfaceProps<Tag extends ElementType = 'div'> = PolymorphicProps<Tag, OwnSurfaceProps>

export function Surface<Tag extends ElementType = 'div'>({
  as,
  tone = 'default',
  padding = 'none',
  radius = 'lg',
  bordered = true,
  borderTone = 'default',
  elevation = 'none',
  className,
  ...props
}: SurfaceProps<Tag>) {
  const Element: ElementType = as ?? 'div'
  const lifted = elevation === 'sm' || elevation === 'md' || elevation === 'lg'
  return (
    <Element
      {...props}
      className={mergeClassNames(
        'text-fg',
        tones[tone],
        tone === 'default' && lifted && 'bg-raised',
        paddings[padding],
        radii[radius],
        bordered === true && 'border',
        typeof bordered === 'string' && edges[bordered],
        bordered && (borderTone === 'faint' ? 'border-line-faint' : 'border-line'),
        elevations[elevation],
        className,
      )}
    />
  )
}
