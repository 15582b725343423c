import { readlinkSync } from 'node:fs'
import { createConnection } from 'node:net'
import { join } from 'node:path'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { DevToolsSession } from '../../devtools/connection.ts'
import { type Chromium, startBrowserProcess } from '../chromium.ts'

export interface QuestionPage {
  readonly chromium: Chromium
  /** Held before its document is read, until it is told to go on. */
  readonly session: DevToolsSession
  readonly pageId: string
}

export interface QuestionBrowser {
  prepare(): void
  open(address: string): Promise<QuestionPage>
  /** Lets the browser end a while after the last page of it was closed. */
  closed(page: QuestionPage): void
  /** For good. */
  close(): Promise<void>
}

/** An agent that asks once often asks again soon. Until then the browser takes about 100 MB. */
const idleMs = 5 * 60_000
const longestHandover = 10_000

const switches = [
  '--no-startup-window',
  '--password-store=basic',
  // For a few words a graphics process costs more time than it saves.
  '--disable-gpu',
  '--disable-hang-monitor',
  '--renderer-process-limit=1',
  '--enable-features=NetworkServiceInProcess2',
  '--disable-features=SitePerProcess,NetworkTimeServiceQuerying',
  // Nothing here comes from a network or goes there.
  '--proxy-server=nobody.invalid',
  '--window-size=512,440',
]

/**
 * Asks the running browser for a window as a second start of its program would. That start alone takes longer than
 * everything else until the window stands.
 */
function handOver(profileFolder: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const socket = createConnection(readlinkSync(join(profileFolder, 'SingletonSocket')))
    const fail = () => reject(new Error('The browser for questions opened no window'))
    socket.setTimeout(longestHandover, () => socket.destroy())
    socket.once('data', (answer) => {
      if (String(answer).startsWith('ACK')) resolve()
      socket.destroy()
    })
    socket.once('error', fail)
    socket.once('close', fail)
    socket.write(['START', '/', 'chromium', ...args].join('\0'))
  })
}

interface Attached {
  readonly sessionId: string
  readonly targetInfo: { readonly targetId: string }
}

export function createQuestionBrowser(options: {
  profileFolder(): string
  readonly windowClass: () => string
  readonly extraSwitches: readonly string[]
}): QuestionBrowser {
  const openings = createSerialQueue()
  let running: Promise<Chromium> | null = null
  let lastEnd: Promise<unknown> = Promise.resolve()
  let takeNext: ((page: Attached) => void) | null = null
  let shown = 0
  let isOver = false
  let idle: NodeJS.Timeout | undefined

  const start = async () => {
    if (isOver) throw new Error('No question can be asked any more')
    // Two on one profile would become one.
    await lastEnd
    const chromium = startBrowserProcess({
      profileFolder: options.profileFolder(),
      switches: [...switches, `--class=${options.windowClass()}`, ...options.extraSwitches],
    })
    lastEnd = chromium.ended
    const { browser } = chromium.connection
    browser.on<Attached>('Target.attachedToTarget', (page) => {
      if (takeNext) takeNext(page)
      else browser.send('Target.closeTarget', { targetId: page.targetInfo.targetId }).catch(() => undefined)
      takeNext = null
    })
    await Promise.all([
      browser.send('Target.setDiscoverTargets', { discover: true }),
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ])
    return chromium
  }

  const stop = async () => {
    clearTimeout(idle)
    const stopping = running
    running = null
    await (await stopping?.catch(() => null))?.close()
  }

  const endWhenIdle = () => {
    clearTimeout(idle)
    if (shown === 0) idle = setTimeout(() => void stop(), idleMs).unref()
  }

  const ready = () => {
    if (!running) {
      const starting = start()
      running = starting
      const forget = () => {
        if (running === starting) running = null
      }
      starting.then(({ ended }) => ended.then(forget), forget)
    }
    endWhenIdle()
    return running
  }

  return {
    prepare: () => void ready().catch(() => undefined),
    open: (address) =>
      openings.run(async () => {
        const chromium = await ready()
        const attached = new Promise<Attached>((resolve, reject) => {
          takeNext = resolve
          void chromium.ended.then(({ complaint }) =>
            reject(new Error(`The browser for questions ended. ${complaint}`)),
          )
        })
        attached.catch(() => undefined)
        const profileFolder = options.profileFolder()
        // Each start says anew whether its window may warn of the browser's switches, such as those for root.
        await handOver(profileFolder, [`--app=${address}`, '--test-type'])
        const { sessionId, targetInfo } = await attached
        shown += 1
        clearTimeout(idle)
        return { chromium, session: chromium.connection.session(sessionId), pageId: targetInfo.targetId }
      }),
    closed() {
      shown -= 1
      endWhenIdle()
    },
    close() {
      isOver = true
      return stop()
    },
  }
}
