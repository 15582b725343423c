import type { ComponentProps } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'

/** A name or a line that somebody wrote: it runs its own way, and a long one keeps its beginning. */
export function WrittenText({ className, ...props }: ComponentProps<'span'>) {
  return <span dir="auto" className={mergeClassNames('truncate text-left', className)} {...props} />
}
