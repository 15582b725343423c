import type { ComponentProps, CSSProperties } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'

const shapes = {
  text: 'h-[1lh] w-full rounded-ui-xs text-ui-md',
  block: 'size-full rounded-md',
  circle: 'size-[1lh] rounded-full text-ui-md',
}

type Length = number | string

export type SkeletonProps = ComponentProps<'span'> & { shape?: keyof typeof shapes; width?: Length; height?: Length }

/** Holds the place of content that is on its way. */
export function Skeleton({ shape = 'text', width, height, className, style, ...props }: SkeletonProps) {
  const w = width ?? (shape === 'circle' ? height : undefined)
  const h = height ?? (shape === 'circle' ? width : undefined)
  const size = {
    ...(w !== undefined && { '--skeleton-w': cssLength(w) }),
    ...(h !== undefined && { '--skeleton-h': cssLength(h) }),
  } as CSSProperties
  const sized = w !== undefined || h !== undefined
  return (
    <span
      aria-hidden
      {...props}
      style={sized ? { ...size, ...style } : style}
      className={mergeClassNames(
        'shimmer-fill pointer-events-none block shrink-0',
        shapes[shape],
        w !== undefined && 'w-(--skeleton-w)',
        h !== undefined && 'h-(--skeleton-h)',
        className,
      )}
    />
  )
}

function cssLength(length: Length) {
  return typeof length === 'number' ? `${length}px` : length
}
