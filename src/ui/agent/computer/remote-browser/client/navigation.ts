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
  navigate(address: string): Promise<void>
  reload(): Promise<void>
  travel(step: -1 | 1): Promise<void>
}

export function createNavigation(context: ClientContext, resetFrames: () => void): Navigation {
  const { call, page } = context
  const toPage = callPage(context)

  return {
    async readHistory() {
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
    },

    async navigate(url) {
      resetFrames()
      const { errorText } = await toPage('Page.navigate', { url })
      if (errorText) throw new Error(errorText)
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
