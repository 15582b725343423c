import type { WebViewProblem, WebViewState } from '../../web-view-contract.ts'
import type { DevToolsSession } from '../../devtools/connection.ts'
import type { PartitionPage } from './partition-browser.ts'

interface LoadingCompany {
  change(next: Partial<WebViewState>): void
  /** Another document stands in the page now. */
  arrived(): void
  /** We tell it where to go, and it has not arrived yet. Meanwhile the old page's events mean nothing. */
  isLed(): boolean
  report(problem: WebViewProblem): void
}

export interface PageLoading {
  follow(): Promise<unknown>
  navigate(address: string): Promise<void>
  go(step: -1 | 1): Promise<void>
  /** Forgets the page that is on its way. Until it comes, the one that is shown answers nobody. */
  giveUpNext(): Promise<unknown>
  /** The page has done what it was told. It stays where it is, unless it is on its way by now. */
  rest(): void
  stop(): Promise<void>
  readTitle(): Promise<void>
  /** False as long as no address has led anywhere. */
  hasPage(): boolean
  /** The page did not load, and what there is to see is the browser's own. */
  isErrorPage(): boolean
}

interface History {
  readonly currentIndex: number
  readonly entries: readonly { readonly id: number; readonly url: string }[]
}

/** Where a page is, and whether it is still on its way. */
export function createPageLoading(
  browser: DevToolsSession,
  { id: pageId, session }: PartitionPage,
  { change, arrived, isLed, report }: LoadingCompany,
): PageLoading {
  let committed = ''
  let isFirst = true
  let isErrorPage = false
  let mainRequest: { readonly id: string; readonly address: string } | null = null
  let isNextAwaited = false
  let starts = 0
  let isBusy = false
  const ignore = (work: Promise<unknown>) => void work.catch(() => undefined)

  const entryAt = async (step: -1 | 1) => {
    const { currentIndex, entries } = await session.send<History>('Page.getNavigationHistory')
    const entry = entries[currentIndex + step]
    return entry?.url === 'about:blank' ? undefined : entry
  }
  const reportHistory = async () => {
    const [last, next] = await Promise.all([entryAt(-1), entryAt(1)])
    change({ canGoBack: last !== undefined, canGoForward: next !== undefined })
  }
  // The event about a target comes before the page has its title, and never afterwards.
  const currentTitle = async () => {
    const { targetInfo } = await browser.send<{ targetInfo: { title: string } }>('Target.getTargetInfo', {
      targetId: pageId,
    })
    // The page of the start is called by its address.
    return committed === '' || committed === 'about:blank' ? '' : targetInfo.title
  }

  session.on<{ frameId: string }>('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId !== pageId) return
    starts++
    isBusy = true
    change({ isLoading: true })
  })
  const rest = async () => {
    if (isBusy || isLed()) return
    // The blank page of the start is no place to go back to.
    if (isFirst && committed) ignore(session.send('Page.resetNavigationHistory'))
    isFirst &&= !committed
    // While the page changed its process nobody could answer.
    ignore(reportHistory())
    const start = starts
    const title = await currentTitle()
    // What it was sent to may have been a file, or has never come.
    if (starts === start && !isLed()) change({ title, isLoading: false, ...(committed && { address: committed }) })
  }
  session.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== pageId) return
    isBusy = false
    isNextAwaited = false
    ignore(rest())
  })
  session.on<{
    frame: { id: string; url: string; urlFragment?: string; unreachableUrl?: string }
  }>('Page.frameNavigated', ({ frame: { id, url, urlFragment = '', unreachableUrl } }) => {
    if (id !== pageId) return
    isNextAwaited = false
    committed = unreachableUrl ?? url + urlFragment
    isErrorPage = unreachableUrl !== undefined
    arrived()
    change({ address: committed, title: '' })
    ignore(reportHistory())
  })
  session.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== pageId) return
    committed = url
    change({ address: url })
    ignore(reportHistory())
  })

  session.on<{ type?: string; frameId?: string; requestId: string; request: { url: string } }>(
    'Network.requestWillBeSent',
    ({ type, frameId, requestId, request }) => {
      if (type !== 'Document' || frameId !== pageId) return
      mainRequest = { id: requestId, address: request.url }
      isNextAwaited = true
    },
  )
  session.on<{ requestId: string; errorText: string }>('Network.loadingFailed', ({ requestId, errorText }) => {
    if (requestId === mainRequest?.id && errorText !== 'net::ERR_ABORTED') report('page')
  })
  session.on<{ eventId: number; requestURL: string }>('Security.certificateError', ({ eventId, requestURL }) => {
    // Left to the browser, its picture would offer a way around it.
    ignore(session.send('Security.handleCertificateError', { eventId, action: 'cancel' }))
    // It may also concern a picture in the page.
    if (requestURL === mainRequest?.address) report('page')
  })

  return {
    follow: () =>
      Promise.all([
        session.send('Network.enable', { maxTotalBufferSize: 0 }),
        session.send('Security.enable'),
        session.send('Security.setOverrideCertificateErrors', { override: true }),
      ]),
    async navigate(address) {
      isNextAwaited = true
      await session.send('Page.navigate', { url: address })
      isNextAwaited = false
    },
    async go(step) {
      const entry = await entryAt(step)
      if (entry) await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    giveUpNext: async () => isNextAwaited && session.send('Page.stopLoading'),
    rest: () => ignore(rest()),
    async stop() {
      await session.send('Page.stopLoading')
      isBusy = false
    },
    async readTitle() {
      change({ title: await currentTitle() })
    },
    hasPage: () => committed !== '',
    isErrorPage: () => isErrorPage,
  }
}
