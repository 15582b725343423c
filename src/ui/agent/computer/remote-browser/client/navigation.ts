import { callPage, type ClientContext } from './context.ts'

/** What a person typed, as an address for the browser. */
export function pageAddress(text: string): string {
  const url = new URL(text.includes('://') || text === 'about:blank' ? text : `https://${text}`)
  if (url.href === 'about:blank') return url.href
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('Enter an HTTP or HTTPS address.')
  if (url.username || url.password) throw new Error('Enter an address without credentials.')
  return url.href
}

export interface Navigation {
  readHistory(): Promise<void>
  /** Settles once the page has come, or never will. */
  navigate(address: string): Promise<void>
  reload(): Promise<void>
  travel(step: -1 | 1): Promise<void>
}

/** A site may be slow, and the page that is left may ask something first. */
const arrivalLimitMs = 5 * 60_000

export function createNavigation(context: ClientContext, resetFrames: () => void): Navigation {
  const { call, page } = context
  const toPage = callPage(context)

  async function readHistory(): Promise<void> {
    const { session } = page
    if (session === null) return
    const { currentIndex, entries } = await call('Page.getNavigationHistory', undefined, session)
    if (page.session !== session) return
    const url = entries[currentIndex]?.url
    context.patch({
      canBack: currentIndex > 0,
      canForward: currentIndex < entries.length - 1,
      ...(url !== undefined && { url }),
    })
  }

  return {
    readHistory,

    async navigate(url) {
      resetFrames()
      const { errorText } = await toPage('Page.navigate', { url }, undefined, arrivalLimitMs)
      // A newer address has overtaken it, it led to a file, or the person stays.
      if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(errorText)
      await readHistory()
    },

    async reload() {
      resetFrames()
      await toPage('Page.reload')
    },

    async travel(step) {
      const { session, generation } = page
      const { currentIndex, entries } = await toPage('Page.getNavigationHistory')
      const entry = entries[currentIndex + step]
      if (!entry || context.isClosed() || page.session !== session || page.generation !== generation) return
      resetFrames()
      await toPage('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
  }
}
