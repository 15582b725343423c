import type { SVGProps } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'

/** The brand mark in the colours of the theme. */
export function BrandMark({ className, ...props }: SVGProps<SVGSVGElement>) {
  return (
    <svg
      viewBox="0 0 24 24"
      role="img"
      aria-label="Quillmar"
      {...props}
      className={mergeClassNames('size-6 shrink-0', className)}
    >
      <rect width="24" height="24" rx="6" className="fill-brand" />
      <g fill="none" strokeWidth="2.4" strokeLinecap="round" className="stroke-brand-fg">
        <circle cx="11.8" cy="11.6" r="5.4" />
        <path d="m12.4 12.2 6 6" />
      </g>
    </svg>
  )
}
