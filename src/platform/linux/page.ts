import type { Page, Point, WindowOptions } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { createEvent } from '../event.ts'
import type { Stage } from './embedded-view/stage.ts'
import { createPageBridge } from './page-bridge.ts'
import { createPageDeliveries } from './page-deliveries.ts'
import { createPageRequests } from './page-requests.ts'

export interface WindowPage {
  readonly page: Page
  install(): Promise<unknown>
  /** Sends the browser to the page ahead of `load`. Its document arrives only after that and what is to be in force. */
  setOut(inForce: Promise<unknown>): void
  /** What the guard saw the page attempt. */
  navigationAttempted(address: string): void
  windowAttempted(address: string): void
  linkMenuAsked(address: string, point: Point): void
  /** The page's process ended; the window may still be there. */
  crashed(): void
  closed(): void
}

const crashLoopMs = 10_000

function loadError(errorText: string): Error & { code: string } {
  const code = errorText.replace(/^net::/, '')
  return Object.assign(new Error(`The window's page did not load (${code})`), { code })
}

export function createWindowPage(
  session: DevToolsSession,
  pageId: string,
  options: WindowOptions,
  stage: Pick<Stage, 'pictureRequested' | 'reset'>,
): WindowPage {
  const address = `${options.pageOrigin}/index.html`
  const deliveries = createPageDeliveries()
  const bridge = createPageBridge({ session, pageId, pageOrigin: options.pageOrigin, deliveries })
  const events = {
    loading: createEvent(),
    loaded: createEvent(),
    gone: createEvent(),
    openWindow: createEvent<string>(),
    navigateAway: createEvent<string>(),
    linkMenu: createEvent<{ address: string; point: Point }>(),
  }
  let isLoading = false
  let isShowingPage = false
  let isClosed = false
  let lastCrash = -Infinity

  const isOwn = (url: string) => URL.parse(url)?.origin === options.pageOrigin
  const navigateAway = (url: string) => {
    if (!isOwn(url)) events.navigateAway.raise(url)
  }
  const openWindow = (url: string) => {
    if (url !== '' && !isOwn(url)) events.openWindow.raise(url)
  }

  const navigate = () => session.send<{ errorText?: string }>('Page.navigate', { url: address })
  let early: Promise<{ errorText?: string }> | null = null
  const asked = Promise.withResolvers<void>()
  let mayShow: Promise<unknown> = asked.promise

  const requests = createPageRequests({
    session,
    pageId,
    pageAddress: address,
    window: options,
    deliveries,
    mayShow: () => mayShow,
    onPictureRequested: stage.pictureRequested,
    onLoading() {
      isLoading = true
      isShowingPage = false
      stage.reset()
      events.loading.raise()
    },
    onRefused: navigateAway,
  })

  session.on<{ frame: { id: string; url: string } }>('Page.frameNavigated', ({ frame }) => {
    if (frame.id === pageId) isShowingPage = isOwn(frame.url)
  })
  session.on('Page.loadEventFired', () => {
    // The blank start page's own can come late.
    if (!isShowingPage || !isLoading) return
    isLoading = false
    events.loaded.raise()
  })
  session.on<{ url: string }>('Page.windowOpen', ({ url }) => openWindow(url))

  const load = async () => {
    isLoading = true
    let stop = () => {}
    const loaded = new Promise<void>((resolve, reject) => {
      const ends = [events.loaded.subscribe(resolve), events.gone.subscribe(() => reject(loadError('ERR_ABORTED')))]
      stop = () => ends.forEach((end) => end())
    })
    // Also when the navigation itself fails first.
    loaded.catch(() => undefined)
    try {
      const navigation = early ?? navigate()
      early = null
      asked.resolve()
      const { errorText } = await navigation
      if (errorText) {
        isLoading = false
        throw loadError(errorText)
      }
      await loaded
      // Otherwise going back would show the blank start page.
      await session.send('Page.resetNavigationHistory')
    } finally {
      stop()
    }
  }

  return {
    page: {
      id: pageId,
      address,
      load,
      isLoading: () => isLoading,
      handleCalls: bridge.handleCalls,
      send: bridge.send,
      onLoading: events.loading.subscribe,
      onLoaded: events.loaded.subscribe,
      onGone: events.gone.subscribe,
      onOpenWindow: events.openWindow.subscribe,
      onNavigateAway: events.navigateAway.subscribe,
      onLinkMenu: events.linkMenu.subscribe,
    },
    install: () => Promise.all([bridge.install(options.script), requests.install()]),
    setOut(inForce) {
      mayShow = Promise.all([inForce, asked.promise])
      early = navigate()
      // Who waits for them learns of the failure.
      for (const step of [mayShow, early]) step.catch(() => undefined)
    },
    navigationAttempted(url) {
      const target = URL.parse(url)
      if (target && target.origin + target.pathname === address) session.send('Page.reload').catch(() => undefined)
      else navigateAway(url)
    },
    windowAttempted: openWindow,
    linkMenuAsked(url, point) {
      if (!isOwn(url)) events.linkMenu.raise({ address: url, point })
    },
    crashed() {
      if (isClosed) return
      session.abandon("the page's process has ended")
      deliveries.clear()
      events.gone.raise()
      const now = performance.now()
      // A page that crashes at every start stays down.
      if (now - lastCrash > crashLoopMs) load().catch(() => undefined)
      lastCrash = now
    },
    closed() {
      if (isClosed) return
      isClosed = true
      isLoading = false
      events.gone.raise()
    },
  }
}
