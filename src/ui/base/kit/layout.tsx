import type { ElementType } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PolymorphicProps } from './core/polymorphic.ts'

export type BoxProps<Tag extends ElementType = 'div'> = PolymorphicProps<Tag, { className?: string }>

export function Box<Tag extends ElementType = 'div'>({ as, className, ...props }: BoxProps<Tag>) {
  const Element: ElementType = as ?? 'div'
  return <Element {...props} className={mergeClassNames('min-w-0', className)} />
}

const gaps = {
  none: 'gap-0',
  xxs: 'gap-0.5',
  xs: 'gap-1',
  sm: 'gap-1.5',
  md: 'gap-2',
  lg: 'gap-3',
  xl: 'gap-4',
  xxl: 'gap-5',
  x3: 'gap-6',
  x4: 'gap-8',
  x5: 'gap-10',
  x6: 'gap-12',
}

const alignments = {
  start: 'items-start',
  center: 'items-center',
  end: 'items-end',
  stretch: 'items-stretch',
  baseline: 'items-baseline',
}

const justifications = {
  start: 'justify-start',
  center: 'justify-center',
  end: 'justify-end',
  between: 'justify-between',
}

type OwnStackProps = {
  direction?: 'column' | 'row'
  gap?: keyof typeof gaps
  align?: keyof typeof alignments
  justify?: keyof typeof justifications
  wrap?: boolean
  grow?: boolean
  className?: string
}

export type StackProps<Tag extends ElementType = 'div'> = PolymorphicProps<Tag, OwnStackProps>

export function Stack<Tag extends ElementType = 'div'>({
  as,
  direction = 'column',
  gap,
  align,
  justify,
  wrap,
  grow,
  className,
  ...props
}: StackProps<Tag>) {
  const Element: ElementType = as ?? 'div'
  return (
    <Element
      {...props}
      className={mergeClassNames(
        'flex min-w-0',
        direction === 'column' ? 'flex-col' : 'flex-row',
        (Element === 'ul' || Element === 'ol') && 'm-0 list-none p-0',
        gap && gaps[gap],
        align && alignments[align],
        justify && justifications[justify],
        wrap && 'flex-wrap',
        grow && 'min-h-0 flex-1',
        className,
      )}
    />
  )
}

/** A row, centred across unless the caller aligns it otherwise. */
export function Inline<Tag extends ElementType = 'div'>(props: StackProps<Tag>) {
  const stackProps = { align: 'center', ...props, direction: 'row' } as StackProps<Tag>
  return <Stack {...stackProps} />
}
