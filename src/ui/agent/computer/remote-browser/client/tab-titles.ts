import type { ClientContext } from './context.ts'

const delayMs = 700

/**
 * The browser tells of a page when it begins to load, before its title is known, and not again. Returns the function that
 * looks for the titles a little later, to be called whenever one may have changed.
 */
export function createTitleReader({ call, getSnapshot, patch, isClosed }: ClientContext): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isAskedAgain = false

  async function read(): Promise<void> {
    const { targetInfos } = await call('Target.getTargets')
    const { tabs } = getSnapshot()
    const titles = new Map(targetInfos.map(({ targetId, title }) => [targetId, title]))
    const named = tabs.map((tab) => {
      const title = titles.get(tab.targetId)
      return title === undefined || title === tab.title ? tab : { ...tab, title }
    })
    if (named.some((tab, index) => tab !== tabs[index])) patch({ tabs: named })
  }

  function readLater(): void {
    isAskedAgain = timer !== undefined
    timer ??= setTimeout(() => {
      timer = undefined
      if (isClosed()) return
      read().catch(() => undefined)
      // What has begun to load meanwhile may have no title yet.
      if (isAskedAgain) readLater()
    }, delayMs)
  }
  return readLater
}
