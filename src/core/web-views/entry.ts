import type { BrowserPage } from '#bridge/records.ts'
import type { WebView } from '#platform/web-view-contract.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'

/** Belongs to a Local conversation, whose agent may read and drive it. */
export interface LocalOwner {
  readonly threadId: string
  readonly opening: string
}

export interface BrowserViewEntry {
  readonly id: string
  /** Of the sign-in that opened it. */
  readonly generation: number
  readonly partition: string
  readonly firstUrl: string
  readonly local: LocalOwner | null
  readonly view: WebView
  /** Raised by every navigation: what was begun for an earlier one comes too late. */
  intent: number
  /** The service is asked for the viewer of what the person opened. */
  preparing: { readonly intent: number; readonly link: string } | null
  /** The published page that a viewer shows. */
  artefact: { readonly link: string; readonly viewer: string } | null
  error: string | null
}

const withoutFragment = (address: string) => address.replace(/#.*$/s, '')

export const isPreparing = ({ preparing, intent }: BrowserViewEntry): boolean => preparing?.intent === intent

export const isLoading = (entry: BrowserViewEntry): boolean => isPreparing(entry) || entry.view.state().isLoading

/** The published page that is shown, by its own link. */
export function shownArtefact({ artefact, view }: BrowserViewEntry): string | null {
  const { address } = view.state()
  return artefact && withoutFragment(artefact.viewer) === withoutFragment(address) ? artefact.link : null
}

/** Null when the page has none of the web. */
export function addressOf(entry: BrowserViewEntry): string | null {
  const opened = isPreparing(entry) ? entry.preparing!.link : null
  return opened ?? shownArtefact(entry) ?? normalizeWebUrl(entry.view.state().address)
}

export function pageOf(entry: BrowserViewEntry): BrowserPage {
  const { title, canGoBack, canGoForward, isStuck } = entry.view.state()
  return {
    url: addressOf(entry) ?? entry.firstUrl,
    title,
    loading: isLoading(entry),
    canGoBack,
    canGoForward,
    error: entry.error ?? (isStuck ? 'This page does not respond. Reload it, or open another address.' : null),
  }
}
