import { errorText } from '#shared/api-error.ts'
import type { ClientContext } from './context.ts'
import { checkRemoteFolderPath, extensionsPage, listAllExtensions, listUnpackedExtensions } from './extension-list.ts'
import type { ExtensionPopups } from './extension-popup.ts'
import type { RemoteBrowserClient } from './snapshot.ts'
import type { TabTargets } from './tab-targets.ts'

type ExtensionOperations = Pick<
  RemoteBrowserClient,
  'refreshExtensions' | 'loadExtension' | 'runExtension' | 'manageExtensions'
>

export interface ExtensionOptions {
  readonly popups: ExtensionPopups
  readonly tabs: TabTargets
  readonly select: (targetId: string) => Promise<void>
}

/** The extensions of the remote browser. One operation runs at a time. */
export function createExtensions(context: ClientContext, { popups, tabs, select }: ExtensionOptions) {
  const { call, page, patch, isClosed, getSnapshot } = context

  async function alone(operation: () => Promise<void>): Promise<boolean> {
    if (getSnapshot().extensionsBusy || isClosed()) return false
    patch({ extensionsBusy: true, extensionsError: null })
    try {
      await operation()
      return true
    } catch (error) {
      patch({ extensionsError: errorText(error, 'Extension action failed.') })
      return false
    } finally {
      patch({ extensionsBusy: false })
    }
  }

  async function readList(): Promise<void> {
    const [all, unpacked] = await Promise.allSettled([listAllExtensions(call), listUnpackedExtensions(call)])
    const list = all.status === 'fulfilled' ? all : unpacked
    if (list.status === 'rejected') throw new Error('Open Full desktop to see installed extensions.')
    patch({
      extensions: list.value,
      extensionCatalog: all.status === 'fulfilled' ? 'all' : 'unpacked',
      extensionActionsAvailable: unpacked.status === 'fulfilled',
    })
  }

  async function run(id: string): Promise<void> {
    const { extensions, activeId } = getSnapshot()
    const extension = extensions.find((one) => one.id === id)
    if (!extension?.enabled || activeId === null || page.session === null) {
      throw new Error('Select a tab and an enabled extension.')
    }
    const { generation } = page
    const isCurrent = () => !isClosed() && page.generation === generation
    const assertCurrent = () => {
      if (!isCurrent()) throw new Error('The selected tab changed. Run the extension again.')
    }
    popups.close()
    const tabId = await tabs.find(activeId)
    assertCurrent()
    if (tabId === null) throw new Error('The selected tab is no longer available. Select it again.')
    const { targetInfos } = await call('Target.getTargets')
    assertCurrent()
    popups.expect(extension, new Set(targetInfos.map(({ targetId }) => targetId)))
    await call('Extensions.triggerAction', { id, targetId: tabId })
    if (!isCurrent()) return
    // The browser tells of new targets by itself, but may have done so before it knew what they show.
    for (const target of (await call('Target.getTargets')).targetInfos) if (popups.claim(target)) return
  }

  const operations: ExtensionOperations = {
    refreshExtensions: () => alone(readList),
    loadExtension: (path) =>
      alone(async () => {
        await call('Extensions.loadUnpacked', { path: checkRemoteFolderPath(path) })
        await readList()
      }),
    runExtension: (id) => alone(() => run(id)),
    manageExtensions: () =>
      alone(async () => {
        const { targetId } = await call('Target.createTarget', { url: extensionsPage })
        await select(targetId)
      }),
  }
  return operations
}
