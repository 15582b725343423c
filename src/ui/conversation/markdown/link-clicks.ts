import type { MouseEvent } from 'react'
import type { ThreadLink } from '#shared/records/thread-link.ts'

export type OpenThread = (agentId: string, conversationId: string, href: string, title: string) => void

/** Any other click keeps what the browser does with a link. */
export function isPlainClick({ button, metaKey, ctrlKey, shiftKey, altKey }: MouseEvent): boolean {
  return button === 0 && !metaKey && !ctrlKey && !shiftKey && !altKey
}

/**
 * Opens the thread inside the application. Clicks that ask for another window do so too: the address belongs to the
 * window's own page, which no browser can reach.
 */
export function openThreadLinkClick(
  event: MouseEvent,
  { title, href, thread }: Partial<ThreadLink> & { readonly title: string },
  openThread: OpenThread | undefined,
): void {
  if (!href || !thread || !openThread || event.button > 1) return
  event.preventDefault()
  openThread(thread.agent_id, thread.conversation_id, href, title)
}
