import type { MouseEvent, ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { newWindow } from '../kit/surface.tsx'

/** A link out of the card, or its text alone when there is no address. */
export function CardLink({
  href,
  className,
  children,
}: {
  href?: string | undefined
  className?: string
  children: ReactNode
}) {
  if (!href) return className ? <span className={className}>{children}</span> : children
  return (
    <a href={href} {...newWindow} className={mergeClassNames('card-link', className)}>
      {children}
    </a>
  )
}

export type OpenLink = (url: string) => void

/** Hands plain clicks on the links inside an element to the host. Every other click stays the browser's. */
export function linkClicks(onOpenLink: OpenLink | undefined) {
  return (event: MouseEvent) => {
    const { target, button, metaKey, ctrlKey, shiftKey, altKey } = event
    if (!onOpenLink || button !== 0 || metaKey || ctrlKey || shiftKey || altKey || event.defaultPrevented) return
    const anchor = target instanceof Element ? target.closest('a[href]') : null
    if (!(anchor instanceof HTMLAnchorElement)) return
    event.preventDefault()
    onOpenLink(anchor.href)
  }
}
