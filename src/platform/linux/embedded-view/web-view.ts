import type { Point } from '../../contract.ts'
import { createEvent } from '../../event.ts'
import type { WebView, WebViewOptions, WebViewProblem, WebViewState } from '../../web-view-contract.ts'
import type { PageOwner, WholeRequest } from './document-guard.ts'
import { createPageLoading } from './page-loading.ts'
import { createPageScreen } from './page-screen.ts'
import type { PageReport } from './page-scripts/watch-page.ts'
import { createPageSleep } from './page-sleep.ts'
import type { PartitionBrowser } from './partition-browser.ts'
import { createShownView } from './shown-view.ts'
import type { Stage } from './stage.ts'
import { quietly, type ViewParts, type WithParts } from './view-parts.ts'
import { createViewedPage } from './viewed-page.ts'
import { within } from './within.ts'

const blank: WebViewState = {
  address: '',
  title: '',
  isLoading: false,
  isStuck: false,
  canGoBack: false,
  canGoForward: false,
}
const captureLimitMs = 10_000
/** So long a page may take to answer before it loses its place to another one, or to nothing. */
const patienceMs = { leave: 5000, stop: 3000 }

const withoutFragment = (address: string) => address.replace(/#.*$/s, '')

/** Width and height stand at the beginning of a PNG. */
function sizeOf(png: string): { width: number; height: number } | null {
  const head = Buffer.from(png.slice(0, 32), 'base64')
  if (head.length < 24) return null
  const size = { width: head.readUInt32BE(16), height: head.readUInt32BE(20) }
  return size.width > 0 && size.height > 0 ? size : null
}

export function createWebView(
  options: WebViewOptions,
  startPartition: Promise<PartitionBrowser>,
  stage: () => Stage | null,
  onClosed: () => void,
): WebView {
  const events = {
    changed: createEvent<WebViewState>(),
    problem: createEvent<WebViewProblem>(),
    menu: createEvent<{ point: Point; windowPoint: Point; link: string | null }>(),
  }
  let state = blank
  let isClosed = false
  let hasCrashed = false
  /** The browser itself has ended. No address brings the page back. */
  let isGone = false
  /** By us. */
  let isEnding = false
  let underway = 0
  let newestLoad: object | null = null
  /** What is being loaded through this interface, until its request has left. */
  let asked = ''
  /** The window that the page is opening in its own place, until that request has left. */
  let wanted: WholeRequest | null = null

  const change = (next: Partial<WebViewState>) => {
    if (isClosed) return
    state = { ...state, ...next }
    events.changed.raise(state)
  }
  const report = (problem: WebViewProblem) => {
    if (!isClosed) events.problem.raise(problem)
  }
  const lost = () => {
    change({ isLoading: false })
    report('crash')
  }
  const withParts: WithParts = async (work) => {
    const parts = await starting
    if (isClosed) throw new Error('The page is closed')
    return work(parts)
  }
  const shown = createShownView(options, stage, withParts, (isStuck) => change({ isStuck }))
  const { actor } = shown

  /** True when the page was stuck and had to be ended. */
  const endIfStuck = async ({ viewed, loading }: ViewParts, limitMs: number) => {
    if (hasCrashed) return false
    await loading.giveUpNext()
    if (!(await viewed.isStuck(limitMs))) return false
    isEnding = true
    await viewed.end().finally(() => (isEnding = false))
    return true
  }
  const load = (address: string) => {
    if (isGone) return lost()
    // Until the page is there, the old address would jump back into sight.
    change({ address, isLoading: true, isStuck: false })
    underway++
    const current = (newestLoad = {})
    const loaded = withParts(async (parts) => {
      await endIfStuck(parts, patienceMs.leave)
      if (newestLoad !== current) return
      asked = address
      hasCrashed = false
      await parts.loading.navigate(address)
    })
    quietly(loaded.finally(() => underway--))
  }
  const leave = async (work: (parts: ViewParts) => Promise<unknown>) => {
    if (isGone) return lost()
    // At once: whoever waits for the next page would be told of this one.
    change({ isLoading: true })
    underway++
    return withParts(async (parts) => {
      try {
        await endIfStuck(parts, patienceMs.leave)
        hasCrashed = false
        change({ isStuck: false })
        await work(parts)
      } finally {
        underway--
        parts.loading.left()
      }
    })
  }

  const owner: PageOwner = {
    mayNavigate(address) {
      const isTo = (expected: string) => withoutFragment(expected) === withoutFragment(address)
      const isOurs = isTo(asked)
      const window = wanted && isTo(wanted.address) ? wanted : true
      asked = ''
      wanted = null
      if (isOurs) return true
      const answer = options.mayNavigate(address)
      return answer === true ? window : answer
    },
    openWindow(frameId, request) {
      quietly(
        withParts(({ viewed }) => {
          wanted = request
          return viewed.lead(frameId, request)
        }),
      )
    },
    async signIn(address) {
      const answer = await shown.ask({
        heading: `Sign in to ${new URL(address).host}`,
        message: '',
        accept: 'Sign in',
        cancel: 'Cancel',
        fields: [
          { label: 'User name', type: 'text', value: '' },
          { label: 'Password', type: 'password', value: '' },
        ],
      })
      const [username = '', password = ''] = answer?.values ?? []
      return answer?.isAccepted ? { username, password } : null
    },
    downloadRefused: () => report('download'),
  }

  const told = (message: PageReport): void => {
    switch (message.type) {
      case 'shape':
        return quietly(stage()?.call(actor, 'shape', message.cursor, message.title))
      case 'picker':
        return quietly(stage()?.call(actor, 'pick', message))
      case 'menu': {
        const rectangle = shown.rectangle()
        const point = shown.pointer()
        if (!rectangle) return
        const windowPoint = { x: rectangle.x + point.x, y: rectangle.y + point.y }
        return events.menu.raise({ point, windowPoint, link: message.link })
      }
      case 'copied':
        return quietly(
          withParts(async ({ partition }) => {
            await stage()?.call(actor, 'copy', await partition.clipboard.read())
          }),
        )
      case 'leave':
        return quietly(stage()?.call(actor, 'leave', message.isBack))
      case 'title':
        return quietly(withParts(({ loading }) => loading.readTitle()))
      case 'print':
        return report('print')
    }
  }

  const start = async (): Promise<ViewParts> => {
    const partition = await startPartition
    const page = await partition.openPage(owner)
    const { browser } = partition.connection
    const viewed = createViewedPage(partition.connection, page, {
      told,
      ask: shown.ask,
      questionEnded: shown.questionEnded,
      chooseFiles: async (wish) => (await stage()?.chooseFiles(actor, wish)) ?? [],
      pointer: shown.pointer,
    })
    const loading = createPageLoading(browser, page, {
      change,
      // What the last document wanted must not become a request of this one.
      arrived: () => (wanted = null),
      report,
      underway: () => underway,
    })
    const screen = createPageScreen(page.session, (data, drawn) =>
      shown.picture(loading.isErrorPage() ? null : data, drawn),
    )
    const crashed = () => {
      if (isClosed) return
      hasCrashed = true
      if (!isEnding) lost()
    }
    browser.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
      if (targetId === page.id) crashed()
    })
    void partition.ended.then(() => {
      isGone = true
      lost()
    })
    await Promise.all([viewed.follow(), loading.follow()])
    return { partition, page, viewed, screen, loading, sleep: createPageSleep(browser, page) }
  }
  const starting = start()
  const started = starting.then(() => undefined)
  quietly(started)

  return {
    started,
    state: () => state,
    isAlive: () => !isClosed && !hasCrashed && !isGone,
    place: shown.place,
    load,
    go: (step) => quietly(leave(({ loading }) => loading.go(step))),
    reload: () =>
      quietly(
        leave(async ({ page, loading }) =>
          loading.hasPage() || state.address === '' ? page.session.send('Page.reload') : load(state.address),
        ),
      ),
    stop() {
      newestLoad = null
      quietly(
        withParts(async (parts) => {
          const isStuck = await endIfStuck(parts, patienceMs.stop)
          await parts.loading.stop()
          if (!isStuck) return
          change({ isStuck })
          shown.picture(null, () => undefined)
        }),
      )
    },
    focus: shown.focus,
    edit: shown.edit,
    capture: () =>
      withParts(async ({ page, sleep, partition }) => {
        // Until somebody answers, it is not drawn.
        if (shown.isAsking()) {
          throw new Error('The page shows a message that waits for the person. Ask them to answer it.')
        }
        // A page that is hidden is never drawn.
        const { data } = await sleep.whileAwake(() =>
          within(captureLimitMs, page.session.send<{ data: string }>('Page.captureScreenshot', { format: 'png' })),
        )
        const size = sizeOf(data)
        return size && { ...size, encode: (wish) => partition.clipboard.shrink({ data, ...wish }) }
      }),
    evaluate: (expression, limitMs) =>
      withParts(async ({ page }) => {
        const { result, exceptionDetails } = await within(
          limitMs,
          page.session.send<{ result: { value?: unknown }; exceptionDetails?: { text: string } }>('Runtime.evaluate', {
            expression,
            returnByValue: true,
            timeout: limitMs,
          }),
        )
        if (exceptionDetails) throw new Error(exceptionDetails.text)
        return result.value
      }),
    storeCookie: ({ expirationDate, ...cookie }) =>
      withParts(async ({ partition }) => {
        await partition.connection.browser.send('Storage.setCookies', {
          cookies: [{ ...cookie, sameSite: 'Lax', expires: expirationDate }],
        })
      }),
    hasDeveloperTools: shown.hasTools,
    toggleDeveloperTools: shown.toggleTools,
    inspect: shown.inspect,
    close() {
      if (isClosed) return
      isClosed = true
      const closing = starting.then(async ({ viewed, page }) => {
        viewed.leave()
        await Promise.allSettled([shown.closed(), page.close()])
      })
      quietly(closing.finally(onClosed))
    },
    onChanged: events.changed.subscribe,
    onProblem: events.problem.subscribe,
    onMenu: events.menu.subscribe,
  }
}
