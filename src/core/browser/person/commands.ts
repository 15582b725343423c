import { DevToolsTimeout } from '#shared/devtools/calls.ts'
import { escapeForPrompt } from '#shared/written-out.ts'
import { pause } from '#shared/clock.ts'
import { text } from '#shared/readers.ts'
import { checkedToolUrl, debuggingPage, ToolRefusal, unsupportedCommand } from '../operations/tool-result.ts'
import type { CommandWork, OpenBrowser, TabWork } from './command-work.ts'
import { pressKey, clickControl, scrollPage, typeText } from './page-input.ts'
import { agentBadgeScript, loadedScript, readPageScript } from './page-scripts.ts'
import { captureTab } from './screenshot.ts'
import { closedTab, type OpenPage, type SharedTab, stoppedTab } from './shared-tabs.ts'
import { isOpenPage } from './web-pages.ts'

const titleLimit = 300
const listLimit = 100
const firstLookMs = 150
const lookAgainMs = 200

const infoOf = (tab: SharedTab, { url, title }: OpenPage) => ({
  tab_id: tab.id,
  url,
  title: title.slice(0, titleLimit).toWellFormed(),
})

function onTab(work: CommandWork, tab: SharedTab): TabWork {
  const { browser, operation, access, clock, loadTimeoutMs } = work
  const { tabs, cdp, endpoint } = browser
  const { id: agentId, name: agentName } = operation.agent

  async function info() {
    const { targetInfo } = await cdp.send('Target.getTargetInfo', { targetId: tab.targetId })
    // The way to a page may have led on to one that no agent may see.
    if (!isOpenPage(targetInfo.url, endpoint) && targetInfo.url !== 'about:blank') throw closedTab()
    return infoOf(tab, targetInfo)
  }

  return {
    ...{ ...work, tab, info },
    async loaded(limitMs = loadTimeoutMs) {
      const deadline = clock.now() + limitMs
      const { signal } = tab.interruption
      await pause(firstLookMs, signal, clock)
      const isLoaded = () => tabs.run(tab, loadedScript).catch(() => false)
      while (!(await isLoaded())) {
        signal.throwIfAborted()
        browser.signal.throwIfAborted()
        if (clock.now() >= deadline) return { ...(await info()), loading: true }
        await pause(lookAgainMs, signal, clock)
      }
      // Each new page begins with the name of the agent that came first.
      await tabs.run(tab, agentBadgeScript(agentName)).catch(() => undefined)
      signal.throwIfAborted()
      return info()
    },
    async assertAllowed() {
      browser.signal.throwIfAborted()
      if (!(await tabs.pages()).some(({ targetId }) => targetId === tab.targetId)) throw closedTab()
      if (tab.stopped) throw stoppedTab()
      if (access === 'all_tabs' || tab.agents.has(agentId)) return
      throw new ToolRefusal('tab_not_shared', 'That tab isn’t shared with you. Use share_tab to ask the person for it.')
    },
  }
}

async function openTab(work: CommandWork): Promise<object> {
  const { browser, operation, notify } = work
  const url = checkedPage(operation.arguments.url, browser)
  const { targetId } = await browser.cdp.send('Target.createTarget', { url, background: false })
  const tab = browser.tabs.of(targetId, true)
  tab.agents.add(operation.agent.id)
  await browser.tabs.attach(tab, operation.agent.name)
  notify(`${escapeForPrompt(operation.agent.name)} opened ${new URL(url).host} in ${browser.name}`)
  return onTab(work, tab).loaded()
}

async function listTabs({ browser, operation, access }: CommandWork): Promise<object> {
  const { tabs, name } = browser
  const mayUse = ({ targetId }: OpenPage) => {
    const tab = tabs.known(targetId)
    return access === 'all_tabs' ? !tab?.stopped : tab?.agents.has(operation.agent.id)
  }
  const usable = (await tabs.pages()).filter(mayUse).slice(0, listLimit)
  return { browser: name, access, tabs: usable.map((page) => infoOf(tabs.of(page.targetId), page)) }
}

async function shareTab(work: CommandWork): Promise<object> {
  const { browser, operation, ask } = work
  const { tabs, cdp, name: browserName } = browser
  const { id: agentId, name: agentName } = operation.agent
  const match = (text(operation.arguments.match) ?? '').toLowerCase()
  const page = (await tabs.pages()).find(({ url, title }) =>
    [url, title].some((part) => part.toLowerCase().includes(match)),
  )
  if (!page) throw new ToolRefusal('no_match', 'No open tab matches. Ask the person to open the page, or use open.')
  const tab = tabs.of(page.targetId)
  if (!tab.agents.has(agentId) || tab.stopped) {
    await cdp.send('Target.activateTarget', { targetId: tab.targetId }).catch(() => undefined)
    const { title, url } = page
    if (!(await ask({ kind: 'share', agentName, browserName, title, url }, browser.signal))) {
      throw new ToolRefusal('declined', 'The person chose not to share that tab.')
    }
    // They said yes to the page that they were told of.
    const now = (await tabs.pages()).find(({ targetId }) => targetId === tab.targetId)
    if (!now || new URL(now.url).host !== new URL(url).host) throw closedTab()
    tab.agents.add(agentId)
    tab.stopped = false
  }
  await tabs.attach(tab, agentName)
  return infoOf(tab, page)
}

async function closeTab({ browser, operation, tab }: TabWork): Promise<object> {
  if (tab.opened) {
    await browser.cdp.send('Target.closeTarget', { targetId: tab.targetId })
    browser.tabs.forget(tab)
    return { tab_id: tab.id, closed: true }
  }
  await browser.tabs.detach(tab)
  tab.agents.delete(operation.agent.id)
  return { tab_id: tab.id, closed: false, released: true }
}

function checkedPage(address: unknown, { endpoint }: OpenBrowser): string {
  const url = checkedToolUrl(address)
  if (isOpenPage(url, endpoint)) return url
  throw debuggingPage()
}

async function goBack({ browser, tab, loaded }: TabWork): Promise<object> {
  const { entries, currentIndex } = await browser.tabs.send(tab, 'Page.getNavigationHistory')
  const entry = entries[currentIndex - 1]
  // A page of the browser itself is none of an agent's.
  if (!entry || !isOpenPage(entry.url, browser.endpoint)) {
    throw new ToolRefusal('no_history', 'There is no earlier page in this tab.')
  }
  await browser.tabs.send(tab, 'Page.navigateToHistoryEntry', { entryId: entry.id })
  return loaded()
}

type Command<Work> = (work: Work) => Promise<object>

const browserCommands = new Map<string, Command<CommandWork>>([
  ['open', openTab],
  ['tabs', listTabs],
  ['share_tab', shareTab],
])

const tabCommands = new Map<string, Command<TabWork>>([
  [
    'navigate',
    async ({ browser, operation, tab, info, loaded }) => {
      const url = checkedPage(operation.arguments.url, browser)
      try {
        await browser.tabs.send(tab, 'Page.navigate', { url })
      } catch (error) {
        // It answers together with the site, which may need longer.
        if (error instanceof DevToolsTimeout) return { ...(await info()), loading: true }
        throw error
      }
      return loaded()
    },
  ],
  ['back', goBack],
  [
    'reload',
    async ({ browser, tab, loaded }) => {
      await browser.tabs.send(tab, 'Page.reload')
      return loaded()
    },
  ],
  ['screenshot', captureTab],
  [
    'read',
    async ({ browser, tab, info }) => {
      const page = await browser.tabs.run(tab, readPageScript)
      return { ...(await info()), ...page }
    },
  ],
  ['click', clickControl],
  ['type', typeText],
  ['press', pressKey],
  ['scroll', scrollPage],
])

/** Rejects with what the agent is told. */
export async function runCommand(work: CommandWork): Promise<object> {
  const { browser, operation } = work
  const { command } = operation
  const onBrowser = browserCommands.get(command)
  if (onBrowser) return onBrowser(work)

  const tab = browser.tabs.find(operation.arguments.tab_id)
  if (!tab) throw closedTab()
  const tabWork = onTab(work, tab)
  await tabWork.assertAllowed()
  if (command === 'close') return closeTab(tabWork)
  const onPage = tabCommands.get(command)
  if (!onPage) throw unsupportedCommand()
  await browser.tabs.attach(tab, operation.agent.name)
  return onPage(tabWork)
}
