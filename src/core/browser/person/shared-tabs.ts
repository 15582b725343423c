import {
  type DevToolsEvent,
  type DevToolsParams,
  type DevToolsResult,
  DevToolsTimeout,
} from '#shared/devtools/calls.ts'
import { abortable } from '#shared/abortable.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import { ToolRefusal } from '../operations/tool-result.ts'
import type { CdpClient, CdpMethod } from './devtools-client.ts'
import { closedMessage } from './messages.ts'
import { agentBadgeScript, badgeRemovalScript, type PageScript } from './page-scripts.ts'
import { isOpenPage } from './web-pages.ts'

const agentWorld = 'quillmar-agent'
const stopBinding = 'quillmarStop'

/** A tab of the person's browser, as far as agents have to do with it. */
export interface SharedTab {
  /** What agents call it. */
  readonly id: string
  readonly targetId: string
  /** An agent opened it, and may close it. */
  readonly opened: boolean
  readonly agents: Set<string>
  /** The person wants no agent there, until it is shared again. */
  stopped: boolean
  sessionId: string | null
  /** Where the scripts run: a world of the main frame that the page cannot see. */
  context: number | null
  /** Aborted while the page cannot be used, with what agents are told then. */
  interruption: AbortController
}

export const stoppedTab = () =>
  new ToolRefusal('tab_not_shared', 'The person stopped agents using that tab. Ask them, then use share_tab.')

export const closedTab = () =>
  new ToolRefusal('tab_closed', 'That tab is closed or unknown. Use tabs to see the ones you can use.')

export interface OpenPage {
  readonly targetId: string
  readonly url: string
  readonly title: string
}

export interface SharedTabs {
  /** The tab's record, made when there is none. */
  of(targetId: string, opened?: boolean): SharedTab
  known(targetId: string): SharedTab | undefined
  /** The web pages that are open, in the browser's order. */
  pages(): Promise<readonly OpenPage[]>
  find(id: unknown): SharedTab | undefined
  forget(tab: SharedTab): void
  /** Makes the tab ready for the agent, and says on it who uses it. */
  attach(tab: SharedTab, agentName: string): Promise<void>
  detach(tab: SharedTab): Promise<void>
  send<Method extends CdpMethod>(
    tab: SharedTab,
    method: Method,
    params?: DevToolsParams<Method>,
  ): Promise<DevToolsResult<Method>>
  run<Result>(tab: SharedTab, script: PageScript<Result>): Promise<Result>
  /** Takes the badges away. Nothing else is done from now on. */
  end(): void
}

interface TabsOptions {
  readonly cdp: CdpClient
  readonly endpoint: string
}

export function createSharedTabs({ cdp, endpoint }: TabsOptions, newTabId: () => string): SharedTabs {
  const byTarget = new Map<string, SharedTab>()
  let isOver = false

  function leave(tab: SharedTab): void {
    tab.sessionId = null
    tab.context = null
  }

  function stop(tab: SharedTab): void {
    const { sessionId } = tab
    tab.agents.clear()
    tab.stopped = true
    leave(tab)
    tab.interruption.abort(stoppedTab())
    if (sessionId !== null) ignoreFailure(cdp.send('Target.detachFromTarget', { sessionId }))
  }

  function followPage(tab: SharedTab, event: DevToolsEvent): void {
    switch (event.method) {
      case 'Runtime.executionContextsCleared':
        tab.context = null
        return
      case 'Runtime.bindingCalled':
        if (event.params.name === stopBinding) stop(tab)
        return
      case 'Page.javascriptDialogOpening':
        // Nothing on the page answers before the person has.
        return tab.interruption.abort(
          new Error('The page shows a message that waits for the person. Ask them to answer it.'),
        )
      case 'Inspector.targetCrashed':
        return tab.interruption.abort(new Error('The page has crashed. Ask the person to reload it.'))
      case 'Inspector.targetReloadedAfterCrash':
      case 'Page.javascriptDialogClosed':
        tab.interruption = new AbortController()
        return
      default:
    }
  }

  cdp.listen((event) => {
    const { sessionId } = event
    const tab = sessionId === undefined ? null : [...byTarget.values()].find((one) => one.sessionId === sessionId)
    if (tab) return followPage(tab, event)
    if (event.method !== 'Target.detachedFromTarget') return
    const left = [...byTarget.values()].find((one) => one.sessionId === event.params.sessionId)
    if (!left) return
    leave(left)
    // Nothing that was asked of it will be answered.
    left.interruption.abort(closedTab())
  })

  const request: SharedTabs['send'] = (tab, method, params) =>
    abortable(tab.interruption.signal, () => cdp.send(method, params, tab.sessionId ?? undefined))
  /** What was begun before the person took the browser back goes no further. */
  const send: SharedTabs['send'] = async (tab, method, params) => {
    if (isOver) throw new Error(closedMessage)
    return request(tab, method, params)
  }

  async function contextOf(tab: SharedTab): Promise<number> {
    if (tab.context !== null) return tab.context
    // Frames have a world of this name too. Only this call says which one is the page's own.
    const { frameTree } = await request(tab, 'Page.getFrameTree')
    const { executionContextId } = await request(tab, 'Page.createIsolatedWorld', {
      frameId: frameTree.frame.id,
      worldName: agentWorld,
      grantUniveralAccess: false,
    })
    return (tab.context = executionContextId)
  }

  async function runOnce<Result>(tab: SharedTab, { expression }: PageScript<Result>): Promise<Result> {
    const contextId = await contextOf(tab)
    const { result, exceptionDetails } = await request(tab, 'Runtime.evaluate', {
      expression,
      contextId,
      returnByValue: true,
      awaitPromise: false,
    })
    if (exceptionDetails) throw new Error('The page did not respond.')
    return result.value as Result
  }

  /**
   * The browser puts tabs away that were not used for long, and calls them crashed too. One of those comes back where it
   * stands, behind the tab that the person uses, when it is led to its own page. One that has really crashed does not.
   */
  async function wake(tab: SharedTab): Promise<void> {
    tab.interruption = new AbortController()
    const { entries, currentIndex } = await send(tab, 'Page.getNavigationHistory')
    await send(tab, 'Page.navigateToHistoryEntry', { entryId: entries[currentIndex]!.id })
    await send(tab, 'Inspector.disable')
    await send(tab, 'Inspector.enable')
  }

  const tabs: SharedTabs = {
    of(targetId, opened = false) {
      const known = byTarget.get(targetId)
      if (known) return known
      const tab: SharedTab = {
        ...{ id: newTabId(), targetId, opened, agents: new Set<string>(), stopped: false },
        ...{ sessionId: null, context: null, interruption: new AbortController() },
      }
      byTarget.set(targetId, tab)
      return tab
    },
    known: (targetId) => byTarget.get(targetId),
    async pages() {
      const { targetInfos } = await cdp.send('Target.getTargets')
      for (const targetId of byTarget.keys()) {
        if (!targetInfos.some((target) => target.targetId === targetId)) byTarget.delete(targetId)
      }
      return targetInfos.filter(({ type, url }) => type === 'page' && isOpenPage(url, endpoint))
    },
    find: (id) => [...byTarget.values()].find((tab) => tab.id === id),
    forget: (tab) => void byTarget.delete(tab.targetId),

    async attach(tab, agentName) {
      const badge = agentBadgeScript(agentName)
      if (tab.sessionId === null) {
        const { sessionId } = await cdp.send('Target.attachToTarget', { targetId: tab.targetId, flatten: true })
        tab.sessionId = sessionId
        tab.interruption = new AbortController()
        try {
          // Says first whether anybody is there who could answer the rest.
          await cdp.send('Inspector.enable', undefined, sessionId)
          if (tab.interruption.signal.aborted) await wake(tab)
          await send(tab, 'Page.enable')
          await send(tab, 'Runtime.enable')
          await send(tab, 'Runtime.addBinding', { name: stopBinding, executionContextName: agentWorld })
          await send(tab, 'Page.addScriptToEvaluateOnNewDocument', {
            source: badge.expression,
            worldName: agentWorld,
            runImmediately: true,
          })
        } catch (error) {
          // Without its badge no agent may use it.
          leave(tab)
          ignoreFailure(cdp.send('Target.detachFromTarget', { sessionId }))
          throw error
        }
      }
      await tabs.run(tab, badge)
    },

    async detach(tab) {
      const { sessionId } = tab
      if (sessionId === null) return
      await tabs.run(tab, badgeRemovalScript).catch(() => undefined)
      leave(tab)
      await cdp.send('Target.detachFromTarget', { sessionId }).catch(() => undefined)
    },

    send,

    async run(tab, script) {
      const { signal } = tab.interruption
      if (isOver) throw new Error(closedMessage)
      try {
        return await runOnce(tab, script)
      } catch (error) {
        tab.context = null
        // Another page may have come meanwhile. One that does not answer will not the second time.
        if (signal.aborted || error instanceof DevToolsTimeout) throw error
        return runOnce(tab, script)
      }
    },

    end() {
      isOver = true
      for (const tab of byTarget.values()) {
        if (tab.sessionId !== null) ignoreFailure(runOnce(tab, badgeRemovalScript))
      }
    },
  }
  return tabs
}
