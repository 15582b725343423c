import { randomUUID } from 'node:crypto'
import { escapeForPrompt } from '#shared/written-out.ts'
import { type Clock, pause, systemClock } from '#shared/clock.ts'
import type { AgentSide, AgentTab } from '../../web-views/agent-side.ts'
import type { LocalBrowserBridge } from '../../web-views/local-browser-bridge.ts'
import type { BrowserOperation } from './claimed-operation.ts'
import {
  type BrowserToolResult,
  checkedToolUrl,
  debuggingPage,
  ToolRefusal,
  toolResultOf,
  unsupportedCommand,
} from './tool-result.ts'

export interface ExecutorOptions {
  /** The pages beside the conversations. */
  readonly browser: AgentSide
  readonly window: Pick<LocalBrowserBridge, 'show' | 'hide'>
  /** The person's own browser. */
  readonly user?: { execute(operation: BrowserOperation): Promise<BrowserToolResult> }
  openExternal(url: string): Promise<void>
  /** Whether the person's own browser answers its remote debugging there. No page of ours may show that. */
  isDebugging(url: string): Promise<boolean>
  /** Tells the person what an agent did. */
  notify(text: string): void
  readonly loadTimeoutMs?: number
  readonly closeTimeoutMs?: number
  readonly newTabId?: () => string
  readonly clock?: Clock
}

export interface BrowserToolExecutor {
  /** Never rejects. */
  execute(operation: BrowserOperation): Promise<BrowserToolResult>
}

const pictureWaitMs = 5_000
const lookAgainMs = 100

export function createBrowserToolExecutor(options: ExecutorOptions): BrowserToolExecutor {
  const {
    browser,
    window,
    user,
    openExternal,
    isDebugging,
    notify,
    newTabId = randomUUID,
    clock = systemClock,
  } = options
  const { loadTimeoutMs = 15_000, closeTimeoutMs = 3_000 } = options

  const tell = ({ agent }: BrowserOperation, url: string, place = '') =>
    notify(`${escapeForPrompt(agent.name)} opened ${new URL(url).host}${place}`)

  async function checkedPage(value: unknown): Promise<string> {
    const url = checkedToolUrl(value)
    if (await isDebugging(url)) throw debuggingPage()
    return url
  }

  async function settled(tabId: string, limitMs = loadTimeoutMs): Promise<AgentTab> {
    const tab = await browser.settle(tabId, limitMs)
    if (!tab) throw new ToolRefusal('tab_closed', 'That tab is closed. Use tabs to see the open ones.')
    return tab
  }

  /** The tab that is named, else the one that the person sees. */
  function chosenTab({ arguments: { tab_id: named } }: BrowserOperation): string {
    const tabId = typeof named === 'string' ? named : browser.visible()
    if (tabId === null) throw new ToolRefusal('no_tab', 'No browser tab is open. Use open first.')
    return tabId
  }

  async function open(operation: BrowserOperation): Promise<AgentTab> {
    const url = await checkedPage(operation.arguments.url)
    const visible = browser.visible()
    if (operation.arguments.new_tab === false && visible !== null) {
      browser.navigate(visible, url)
      tell(operation, url)
      return settled(visible)
    }
    const tabId = newTabId()
    const { agent, conversation_id: conversationId } = operation
    await window.show({ tabId, url, agentId: agent.id, agentName: agent.name, conversationId })
    tell(operation, url)
    const tab = await browser.settle(tabId, loadTimeoutMs)
    if (tab) return tab
    throw new ToolRefusal(
      'not_shown',
      "Quillmar Desktop couldn't show the browser. Ask the person to open the app window.",
    )
  }

  async function close({ arguments: { tab_id: tabId } }: BrowserOperation): Promise<object> {
    const isOpen = () => browser.tabs().some((tab) => tab.tab_id === tabId)
    if (typeof tabId !== 'string' || !isOpen()) throw new ToolRefusal('tab_closed', 'That tab is already closed.')
    window.hide(tabId)
    const deadline = clock.now() + closeTimeoutMs
    while (isOpen() && clock.now() < deadline) await pause(lookAgainMs, undefined, clock)
    if (isOpen()) browser.closeTab(tabId)
    return { tab_id: tabId, closed: true }
  }

  async function run(operation: BrowserOperation): Promise<object> {
    const { command } = operation
    switch (command) {
      case 'open':
        return open(operation)
      case 'tabs':
        return { tabs: browser.tabs() }
      case 'navigate': {
        const url = await checkedPage(operation.arguments.url)
        const tabId = chosenTab(operation)
        browser.navigate(tabId, url)
        return settled(tabId)
      }
      case 'back':
      case 'reload': {
        const tabId = chosenTab(operation)
        browser.command(tabId, command)
        return settled(tabId)
      }
      case 'screenshot': {
        const tab = await settled(chosenTab(operation), pictureWaitMs)
        if (await isDebugging(tab.url)) throw debuggingPage()
        const picture = await browser.capture(tab.tab_id)
        // The page may have led there meanwhile.
        const now = browser.tabs().find((one) => one.tab_id === tab.tab_id)
        if (now && (await isDebugging(now.url))) throw debuggingPage()
        return { ...tab, ...picture }
      }
      case 'close':
        return close(operation)
      case 'open_external': {
        const url = await checkedPage(operation.arguments.url)
        await openExternal(url)
        tell(operation, url, ' in your browser')
        return { url, opened: true }
      }
      default:
        throw unsupportedCommand()
    }
  }

  return {
    async execute(operation) {
      if (operation.arguments.browser !== 'user') {
        return toolResultOf(() => run(operation), 'The browser could not do that.')
      }
      if (user) return user.execute(operation)
      return toolResultOf(async () => {
        throw new ToolRefusal(
          'unsupported',
          'This version of Quillmar Desktop cannot use the person’s own browser. Update the app.',
        )
      }, '')
    },
  }
}
