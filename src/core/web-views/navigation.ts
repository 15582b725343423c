import type { WebView } from '#platform/web-view-contract.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'
import type { SiteAccessStart } from '../service/site-access.ts'
import type { BrowserViewEntry } from './entry.ts'

export interface NavigationCollaborators {
  isCurrent(entry: BrowserViewEntry): boolean
  publish(entry: BrowserViewEntry): void
  siteAccessStart(address: string): SiteAccessStart | null
  /** Lets the person into a site; false when that is not possible. */
  openSite(host: string, view: WebView): Promise<boolean>
  /** Null for everything that is no published page; else its viewer, if the service gives one. */
  openArtefact(address: string, view: WebView, stillCurrent: () => boolean): Promise<string | null> | null
  now(): number
}

export interface ViewNavigation {
  /** As if the person had typed the address. */
  open(entry: BrowserViewEntry, address: string): void
  /** Loads an address as it is. */
  load(entry: BrowserViewEntry, address: string): void
  /** The page wants to go there by itself. An address leads it on there. */
  follows(entry: BrowserViewEntry, address: string): true | Promise<string>
}

/** A site that sends the person back to its sign-in would do so for ever. */
const siteAttemptMs = 60_000

export function checkedUrl(address: unknown, message = 'Only HTTP and HTTPS pages can be opened'): string {
  const url = typeof address === 'string' ? normalizeWebUrl(address) : null
  if (!url) throw new Error(message)
  return url
}

export function createViewNavigation(collaborators: NavigationCollaborators): ViewNavigation {
  const { isCurrent, publish, siteAccessStart, openSite, openArtefact, now } = collaborators
  const siteAttempts = new Map<string, number>()

  const load = (entry: BrowserViewEntry, address: string) => {
    entry.intent++
    entry.view.load(address)
  }

  return {
    load,
    open(entry, address) {
      const intent = ++entry.intent
      const isStillWanted = () => entry.intent === intent && isCurrent(entry)
      const opening = entry.local ? null : openArtefact(address, entry.view, isStillWanted)
      if (!opening) return entry.view.load(address)
      entry.preparing = { intent, link: address }
      publish(entry)
      void opening
        .catch(() => null)
        .then((viewer) => {
          if (!isStillWanted()) return
          entry.preparing = null
          if (viewer) entry.artefact = { link: address, viewer }
          entry.view.load(viewer ?? address)
        })
    },
    follows(entry, address) {
      entry.intent++
      const start = entry.local ? null : siteAccessStart(address)
      if (!start) return true
      const attempt = `${entry.partition} ${start.host}`
      if (now() - (siteAttempts.get(attempt) ?? -Infinity) < siteAttemptMs) return true
      siteAttempts.set(attempt, now())
      return openSite(start.host, entry.view)
        .then((isOpen) => (isOpen ? start.url : address))
        .catch(() => address)
    },
  }
}
