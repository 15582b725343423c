import { type MouseEvent, type ReactNode, use } from 'react'
import { buildSettings } from '#shared/build-settings.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { isPlainClick } from './link-clicks.ts'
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
  const base = href.startsWith('/') ? buildSettings.webOrigin : undefined
  const address = normalizeWebUrl(URL.parse(href, base)?.href ?? '')
  // Such as a file in the agent's own folder: there is nothing that a click could open.
  if (!address) {
    return (
      <span title={title ?? href} className={className}>
        {children}
      </span>
    )
  }
  const open = (event: MouseEvent) => {
    if (!onOpenLink || !isPlainClick(event)) return
    event.preventDefault()
    onOpenLink(address)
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
