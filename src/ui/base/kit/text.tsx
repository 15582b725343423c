import type { ElementType } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PolymorphicProps } from './core/polymorphic.ts'

const sizes = {
  xs: 'text-ui-xs',
  sm: 'text-ui-sm',
  md: 'text-ui-md',
  title: 'text-ui-title',
  body: 'text-ui-body',
  heading: 'text-ui-heading',
  subheading: 'text-ui-subheading',
  lg: 'text-ui-lg',
  xl: 'text-ui-xl',
  xxl: 'text-ui-xxl',
  display: 'text-ui-display',
}

const weights = { regular: 'font-normal', medium: 'font-medium', semibold: 'font-semibold' }

const tones = {
  default: 'text-fg',
  muted: 'text-fg-muted',
  subtle: 'text-fg-subtle',
  danger: 'text-tone-danger',
  success: 'text-tone-success',
  warning: 'text-tone-warning',
  info: 'text-tone-info',
  live: 'text-live',
  inherit: 'text-inherit',
}

const alignments = { start: 'text-start', center: 'text-center', end: 'text-end' }
const clamps = { 2: 'line-clamp-2', 3: 'line-clamp-3' }
const lineHeights = { label: 'leading-label', copy: 'leading-copy' }

type OwnTextProps = {
  size?: keyof typeof sizes
  weight?: keyof typeof weights
  tone?: keyof typeof tones
  truncate?: boolean
  breakWords?: boolean
  lines?: keyof typeof clamps
  mono?: boolean
  tabular?: boolean
  align?: keyof typeof alignments
  leading?: keyof typeof lineHeights
  sheen?: boolean
  className?: string
}

export type TextProps<Tag extends ElementType = 'span'> = PolymorphicProps<Tag, OwnTextProps>

export function Text<Tag extends ElementType = 'span'>({
  as,
  size = 'md',
  weight = 'regular',
  tone = 'default',
  truncate,
  breakWords,
  lines,
  mono,
  tabular,
  align,
  leading,
  sheen,
  className,
  ...props
}: TextProps<Tag>) {
  const Element: ElementType = as ?? 'span'
  return (
    <Element
      {...props}
      className={mergeClassNames(
        'm-0 min-w-0',
        mono ? 'font-mono' : 'font-sans',
        sizes[size],
        weights[weight],
        tones[tone],
        truncate && 'block truncate',
        breakWords && 'wrap-anywhere',
        lines && clamps[lines],
        tabular && 'tabular-nums',
        align && alignments[align],
        leading && lineHeights[leading],
        sheen && 'text-sheen',
        className,
      )}
    />
  )
}

export interface FailureTextProps extends Pick<OwnTextProps, 'size' | 'className'> {
  children: string | null | undefined
}

/** What went wrong, also where it is one long word. Without a text there is nothing. */
export const FailureText = ({ children, size = 'sm', className }: FailureTextProps) =>
  children ? (
    <Text as="p" role="alert" tone="danger" size={size} breakWords className={className}>
      {children}
    </Text>
  ) : null

const headings = {
  1: { tag: 'h1', size: 'xxl' },
  2: { tag: 'h2', size: 'xl' },
  3: { tag: 'h3', size: 'lg' },
  4: { tag: 'h4', size: 'md' },
} as const

export type HeadingProps = Omit<TextProps<'h2'>, 'as'> & { level?: keyof typeof headings }

export function Heading({ level = 2, className, ...props }: HeadingProps) {
  const { tag, size } = headings[level]
  return (
    <Text
      as={tag}
      size={size}
      weight="semibold"
      {...props}
      className={mergeClassNames('tracking-ui-tight text-balance', className)}
    />
  )
}

export type VisuallyHiddenProps<Tag extends ElementType = 'span'> = PolymorphicProps<
  Tag,
  { inline?: boolean; className?: string }
>

/** Text for assistive technology only; `inline` keeps its place in the line, so that it is read out there. */
export function VisuallyHidden<Tag extends ElementType = 'span'>({
  as,
  inline = false,
  className,
  ...props
}: VisuallyHiddenProps<Tag>) {
  const Element: ElementType = as ?? 'span'
  return (
    <Element
      {...props}
      className={mergeClassNames(
        inline ? 'text-[0px] whitespace-nowrap select-none [clip-path:inset(50%)]' : 'sr-only',
        className,
      )}
    />
  )
}
