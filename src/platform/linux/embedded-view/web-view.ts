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

/** What the page is told to do. */
interface Order {
  /** The address that it loads, until that request has left. Empty when it is told something else. */
  asked: string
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
  /** `ending`: by us. `gone`: the browser itself has ended, and no address brings the page back. */
  let life: 'running' | 'ending' | 'crashed' | 'gone' = 'running'
  /** The newest one, until it is done. Those before it give way. */
  let order: Order | null = null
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

  const hasCrashed = () => life === 'crashed'
  /** True when the page was stuck and had to be ended. */
  const endIfStuck = async ({ viewed, loading }: ViewParts, limitMs: number) => {
    if (hasCrashed()) return false
    await loading.giveUpNext()
    if (!(await viewed.isStuck(limitMs))) return false
    // An earlier order may have ended it meanwhile.
    if (!hasCrashed()) {
      life = 'ending'
      await viewed.end()
    }
    return true
  }
  /** Waits until the page lets go, or ends it. */
  const follow = (own: Order, limitMs: number, work: (parts: ViewParts, wasStuck: boolean) => unknown) => {
    order = own
    const followed = withParts(async (parts) => {
      try {
        const wasStuck = await endIfStuck(parts, limitMs)
        if (order === own) await work(parts, wasStuck)
      } finally {
        if (order === own) {
          order = null
          parts.loading.rest()
        }
      }
    })
    quietly(followed)
  }
  const leave = (address: string, work: (parts: ViewParts) => unknown) => {
    if (life === 'gone') return lost()
    // At once: whoever waits for the next page would be told of this one.
    change({ isLoading: true, isStuck: false, ...(address && { address }) })
    follow({ asked: address }, patienceMs.leave, (parts) => {
      life = 'running'
      change({ isStuck: false })
      return work(parts)
    })
  }
  const load = (address: string) => leave(address, ({ loading }) => loading.navigate(address))
  /** Before the first page has come, that is the only one to go to. */
  const move = (work: (parts: ViewParts) => unknown) =>
    leave('', (parts) => (parts.loading.hasPage() ? work(parts) : load(state.address)))

  const owner: PageOwner = {
    mayNavigate(address) {
      const isTo = (expected: string) => withoutFragment(expected) === withoutFragment(address)
      if (order && isTo(order.asked)) {
        order.asked = ''
        return true
      }
      const window = wanted && isTo(wanted.address) ? wanted : true
      wanted = null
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

  /** End what follows the browser, which outlives the view. */
  const stops: (() => void)[] = []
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
      isLed: () => order !== null,
    })
    const screen = createPageScreen(page.session, (data, drawn) =>
      shown.picture(loading.isErrorPage() ? null : data, drawn),
    )
    stops.push(
      browser.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
        if (targetId !== page.id) return
        const isNews = life !== 'ending'
        life = 'crashed'
        if (isNews) lost()
      }),
      partition.connection.onClosed(() => {
        life = 'gone'
        order = null
        lost()
      }),
    )
    await Promise.all([viewed.follow(), loading.follow()])
    return { partition, page, viewed, screen, loading, sleep: createPageSleep(browser, page) }
  }
  const starting = start()
  const started = starting.then(() => undefined)
  quietly(started)

  return {
    started,
    state: () => state,
    isAlive: () => !isClosed && life === 'running',
    place: shown.place,
    load,
    go: (step) => move(({ loading }) => loading.go(step)),
    reload: () => move(({ page }) => page.session.send('Page.reload')),
    stop: () =>
      follow({ asked: '' }, patienceMs.stop, async ({ loading }, wasStuck) => {
        await loading.stop()
        if (!wasStuck) return
        change({ isStuck: true })
        shown.picture(null, () => undefined)
      }),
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
      const closed = closing.finally(() => {
        for (const stop of stops) stop()
        onClosed()
      })
      quietly(closed)
    },
    onChanged: events.changed.subscribe,
    onProblem: events.problem.subscribe,
    onMenu: events.menu.subscribe,
  }
}
