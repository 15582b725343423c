import { randomUUID } from 'node:crypto'
import { escapeForPrompt } from '#shared/written-out.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { singleFlight } from '#shared/single-flight.ts'
import type { BrowserOperation } from '../operations/claimed-operation.ts'
import { type BrowserToolResult, ToolRefusal, toolResultOf } from '../operations/tool-result.ts'
import type { BrowserConnection, OpenBrowser } from './command-work.ts'
import { runCommand } from './commands.ts'
import { closedMessage } from './messages.ts'
import type { UserBrowserConfirmRequest } from './questions.ts'
import { createSharedTabs } from './shared-tabs.ts'

export interface UserBrowserOptions {
  /** Null when no browser lets itself be used. */
  connect(): Promise<BrowserConnection | null>
  /** True only when the person allowed it. */
  confirm(request: UserBrowserConfirmRequest, signal: AbortSignal): Promise<boolean>
  notify(text: string): void
  readonly newTabId?: () => string
  readonly loadTimeoutMs?: number
  readonly confirmTimeoutMs?: number
  readonly idleMs?: number
  readonly clock?: Clock
}

/** The browser in which the person is signed in everywhere, lent to agents tab by tab. */
export interface UserBrowserSession {
  execute(operation: BrowserOperation): Promise<BrowserToolResult>
  /** Agents lose the browser, and every tab that was shared. False when they had none. */
  close(): boolean
}

const userBrowserUnreachableText =
  "Quillmar couldn't reach your browser. In Chrome, Arc, Brave or Edge, open chrome://inspect/#remote-debugging, turn on remote debugging, and allow Quillmar when the browser asks."
/** The browser may first ask the person whether to allow the connection. */
const firstAnswerMs = 35_000
/** What takes the badges away needs so long to arrive. */
export const lastWordsMs = 250

export function createUserBrowserSession(options: UserBrowserOptions): UserBrowserSession {
  const { connect, confirm, notify, newTabId = randomUUID, clock = systemClock } = options
  const { loadTimeoutMs = 15_000, confirmTimeoutMs = 30_000, idleMs = 600_000 } = options
  let current: (OpenBrowser & { end(): void }) | null = null
  let stopIdleTimer = () => {}
  /** Moves on with each close, so that a connection that comes too late is dropped. */
  let generation = 0

  const open = singleFlight(async () => {
    const asked = generation
    const connection = await connect()
    if (!connection) return null
    const { cdp } = connection
    const lifetime = new AbortController()
    const browser = {
      ...connection,
      tabs: createSharedTabs(connection, newTabId),
      signal: lifetime.signal,
      end: () => lifetime.abort(new Error(closedMessage)),
    }
    cdp.onClose(() => {
      browser.end()
      if (current === browser) current = null
    })
    try {
      await cdp.send('Target.getTargets', {}, undefined, firstAnswerMs)
    } catch (error) {
      cdp.close()
      throw error
    }
    if (generation !== asked) {
      cdp.close()
      return null
    }
    return (current = browser)
  })

  async function reach(agentName: string): Promise<OpenBrowser> {
    // One that refuses is as good as none, and the next command asks again.
    const known = current
    const browser = known ?? (await open().catch(() => null))
    if (!browser) throw new ToolRefusal('browser_not_connected', userBrowserUnreachableText)
    if (!known) notify(`${escapeForPrompt(agentName)} connected to ${browser.name}`)
    stopIdleTimer()
    stopIdleTimer = clock.after(idleMs, close)
    return browser
  }

  function close(): boolean {
    generation++
    stopIdleTimer()
    const browser = current
    current = null
    if (!browser) return false
    browser.tabs.end()
    browser.end()
    clock.after(lastWordsMs, browser.cdp.close)
    return true
  }

  async function ask(browser: OpenBrowser, request: UserBrowserConfirmRequest, over: AbortSignal): Promise<boolean> {
    const signal = AbortSignal.any([AbortSignal.timeout(confirmTimeoutMs), browser.signal, over])
    const isAllowed = await confirm(request, signal).catch(() => false)
    browser.signal.throwIfAborted()
    return isAllowed && !signal.aborted
  }

  return {
    execute: (operation) =>
      toolResultOf(async () => {
        const access = operation.user_browser_access
        if (access !== 'agent_tabs' && access !== 'all_tabs') {
          throw new ToolRefusal('user_browser_off', 'Agents can’t use this person’s own browser on this computer.')
        }
        const browser = await reach(operation.agent.name)
        const answer = await runCommand({
          ...{ browser, operation, access, notify, loadTimeoutMs, clock },
          ask: (request, over) => ask(browser, request, over),
        })
        browser.signal.throwIfAborted()
        return answer
      }, 'Your browser could not do that.'),
    close,
  }
}
