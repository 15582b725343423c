import { normalizeWebUrl } from '#shared/web-address.ts'
import type { BrowserRecent } from './rows.ts'

const maxEntries = 30
const maxUrlLength = 4096
const maxTitleLength = 240

/** Gives the same list when the page may not be remembered. */
export function addBrowserRecent(
  entries: readonly BrowserRecent[],
  visit: { readonly url: string; readonly title: string },
  visitedAt: number,
): readonly BrowserRecent[] {
  const url = normalizeWebUrl(visit.url)
  if (url === null || url.length > maxUrlLength) return entries
  const title = visit.title.trim().slice(0, maxTitleLength) || new URL(url).host
  return [{ url, title, visitedAt }, ...entries.filter((entry) => entry.url !== url)].slice(0, maxEntries)
}
