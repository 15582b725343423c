import { isObject } from '#shared/checks.ts'
import type { DevToolsCall, DevToolsEvent } from '#shared/devtools/calls.ts'

export interface TabTargets {
  receive(event: DevToolsEvent): void
  /** The tab that holds the page, or null: what an extension opens above the page lies in none. */
  find(pageId: string): Promise<string | null>
}

/** The browser names the tab of a page only to whoever attaches to the tab. */
export function createTabTargets(call: DevToolsCall): TabTargets {
  /** What each tab that is looked into holds, by the session. */
  const probes = new Map<string, Set<string>>()

  async function holds(tabId: string, pageId: string): Promise<boolean> {
    const { sessionId } = await call('Target.attachToTarget', { targetId: tabId, flatten: true })
    const pages = new Set<string>()
    probes.set(sessionId, pages)
    try {
      const options = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
      await call('Target.setAutoAttach', options, sessionId)
      return pages.has(pageId)
    } finally {
      probes.delete(sessionId)
      await call('Target.detachFromTarget', { sessionId }).catch(() => undefined)
    }
  }

  return {
    receive(event) {
      if (event.method !== 'Target.attachedToTarget' || event.sessionId === undefined) return
      probes.get(event.sessionId)?.add(event.params.targetInfo.targetId)
    },
    async find(pageId) {
      const { targetInfos } = await call('Target.getTargets', { filter: [{ type: 'tab', exclude: false }] })
      // Newer browsers make such a target for everything that shows a page, and tell the place of the real tabs.
      const placed = targetInfos.filter(({ embedderData }) => isObject(embedderData) && 'tabStripIndex' in embedderData)
      for (const { targetId } of placed.length > 0 ? placed : targetInfos) {
        // A tab may close meanwhile.
        if (await holds(targetId, pageId).catch(() => false)) return targetId
      }
      return null
    },
  }
}
