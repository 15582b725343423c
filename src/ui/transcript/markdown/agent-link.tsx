import { type MouseEvent, type ReactNode, use } from 'react'
import { buildSettings } from '#shared/build-settings.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { isPlainClick } from '../sources/link-clicks.ts'
import { InsideLinkContext, MarkdownOptionsContext } from './markdown-options.ts'

const incompleteLink = 'streamdown:incomplete-link'

export interface AgentLinkProps {
  href: string
  title?: string
  className?: string
  children: ReactNode
}

export function AgentLink({ href, title, className, children }: AgentLinkProps) {
  const { onOpenLink } = use(MarkdownOptionsContext)
  const content = <InsideLinkContext value>{children}</InsideLinkContext>
  if (href === incompleteLink) {
    return (
      <a aria-disabled className={className}>
        {content}
      </a>
    )
  }
  if (href.startsWith('#')) {
    return (
      <a href={href} className={className} onClick={showPlaceInText}>
        {content}
      </a>
    )
  }

  // The page's own address means nothing outside the window.
  const address = href.startsWith('/') ? (URL.parse(href, buildSettings.webOrigin)?.href ?? href) : href
  function open(event: MouseEvent) {
    if (!onOpenLink || !isPlainClick(event)) return
    const url = normalizeWebUrl(address)
    if (!url) return
    event.preventDefault()
    onOpenLink(url)
  }
  return (
    <a href={address} title={title} className={className} target="_blank" rel="noopener noreferrer" onClick={open}>
      {content}
    </a>
  )
}

/** Footnotes of different messages share their names, so the place is looked for in the link's own text. */
function showPlaceInText(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault()
  const id = CSS.escape(decodeURIComponent(event.currentTarget.hash.slice(1)))
  event.currentTarget.closest('.typeset')?.querySelector(`#${id}`)?.scrollIntoView({ block: 'nearest' })
}
