import { errorText } from '#shared/api-error.ts'
import { type DevToolsEvent, type DevToolsMethod, DevToolsTimeout } from '#shared/devtools/calls.ts'
import type { Size } from '#shared/page-stream/pointer.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { openBrowserConnection, type SocketFactory } from './connection.ts'
import { type ClientContext, isPageReplaced } from './context.ts'
import { isExtensionPageOf } from './extension-list.ts'
import { createExtensionPopups } from './extension-popup.ts'
import { createExtensions } from './extensions.ts'
import { selectionScript } from './selection-script.ts'
import { createLists } from './lists.ts'
import { createNavigation, pageAddress } from './navigation.ts'
import { createPageFrames } from './page-frames.ts'
import { createSelection } from './selection.ts'
import {
  type BrowserTarget,
  initialSnapshot,
  type PageDialog,
  type PageKind,
  type RemoteBrowserClient,
  type RemoteBrowserSnapshot,
  type RemoteFrame,
} from './snapshot.ts'
import { createTitleReader } from './tab-titles.ts'
import { createTabTargets } from './tab-targets.ts'

export interface RemoteBrowserClientOptions {
  /** Where the computer takes connections. */
  readonly address: string
  readonly onFrame: (frame: RemoteFrame) => void
  /** The address leads to a screen instead of a browser. */
  readonly onLegacyRelay?: (() => void) | undefined
  /** The tab to select first. */
  readonly rememberedTargetId?: string | null
  readonly active?: boolean
  readonly viewport?: { readonly size: Size; readonly pixelRatio: number } | undefined
  /** What an earlier connection knew of the extensions. */
  readonly extensions?: Pick<RemoteBrowserSnapshot, 'extensions' | 'extensionCatalog' | 'extensionActionsAvailable'>
  readonly openSocket?: SocketFactory
}

/** Speaks with the browser of an agent's computer over one connection. A new address needs a new client. */
export function createRemoteBrowserClient(options: RemoteBrowserClientOptions): RemoteBrowserClient {
  const store = createSnapshotStore<RemoteBrowserSnapshot>({ ...initialSnapshot, ...options.extensions })
  const { getSnapshot } = store
  let isClosed = false
  let isActive = options.active ?? true
  /** Tabs that are being opened. One of them is selected next. */
  let openingTabs = 0
  let dialogOwner: PageKind = 'page'
  /** It stays in sight until the browser has closed it. */
  let answeredDialog: PageDialog | null = null
  const page: ClientContext['page'] = { generation: 0, session: null, zoom: 1 }

  const patch = (change: Partial<RemoteBrowserSnapshot>) => {
    if (!isClosed) store.set({ ...getSnapshot(), ...change })
  }
  const report = (error: unknown) => {
    if (!isPageReplaced(error)) patch({ error: errorText(error, 'Browser action failed.') })
  }
  const connection = openBrowserConnection({
    address: options.address,
    openSocket: options.openSocket ?? ((address) => new WebSocket(address)),
    onOpen: () => void discover().catch(report),
    onEvent(event) {
      try {
        receive(event)
      } catch (error) {
        report(error)
      }
    },
    onError: (message) => patch({ error: message }),
    onClosed: disconnect,
    onLegacyRelay:
      options.onLegacyRelay &&
      (() => {
        isClosed = true
        options.onLegacyRelay?.()
      }),
  })
  const { call } = connection
  const context: ClientContext = {
    ...{ call, getSnapshot, patch, report, page },
    isClosed: () => isClosed,
    isActive: () => isActive,
  }

  const frames = createPageFrames(context, options.onFrame)
  if (options.viewport) frames.resize(options.viewport.size, options.viewport.pixelRatio)
  const showDialog = (dialog: PageDialog | null, owner: PageKind) => {
    if (dialog) dialogOwner = owner
    if (dialog || dialogOwner === owner) patch({ dialog })
  }
  const popups = createExtensionPopups(context, options.onFrame, (dialog) => showDialog(dialog, 'extension'))
  const tabTargets = createTabTargets(call)
  const readTitles = createTitleReader(context)
  const navigation = createNavigation(context, frames.reset)
  const selection = createSelection(context, { frames, navigation, beforeSelect: popups.close })
  const extensions = createExtensions(context, { popups, tabs: tabTargets, select: selection.select })

  const hasTab = (id: string | null | undefined) => getSnapshot().tabs.some(({ targetId }) => targetId === id)

  function selectFirst(): void {
    const { activeId, tabs } = getSnapshot()
    const target = [activeId, options.rememberedTargetId].find(hasTab) ?? tabs[0]?.targetId
    if (target) void selection.select(target)
  }

  async function discover(): Promise<void> {
    try {
      await call('Target.setDiscoverTargets', { discover: true })
    } catch (error) {
      if (!(error instanceof DevToolsTimeout)) throw error
      // A computer that has just started may need longer, and would seem to connect for ever.
      report(error)
      return discover()
    }
    if (isActive && getSnapshot().activeId === null) selectFirst()
    patch({ status: 'ready', error: null })
  }

  function addTab(target: BrowserTarget, isNew: boolean): void {
    const { tabs, activeId, status } = getSnapshot()
    const isSelected = target.targetId === activeId
    readTitles()
    patch({
      tabs: hasTab(target.targetId)
        ? tabs.map((tab) => (tab.targetId === target.targetId ? target : tab))
        : [...tabs, target],
      ...(isSelected && { url: target.url }),
    })
    const isOpenedByPage = isNew && target.openerId !== undefined
    const isSettled = !options.rememberedTargetId || status !== 'connecting'
    if (isActive && isSettled && (activeId === null || isOpenedByPage)) void selection.select(target.targetId)
  }

  function removeTab(targetId: string): void {
    const tabs = getSnapshot().tabs.filter((tab) => tab.targetId !== targetId)
    const isSelected = getSnapshot().activeId === targetId
    patch({ tabs })
    if (!isSelected) return
    selection.drop()
    patch({ activeId: null, canBack: false, canForward: false, url: '' })
    if (isActive && tabs[0]) void selection.select(tabs[0].targetId)
  }

  /** Whether the pages of extensions lie in a tab, by their target. Null while that is being found out. */
  const extensionPages = new Map<string, boolean | null>()

  /** What an extension opens above a page calls itself a page too, but lies in no tab. */
  async function addExtensionPage(target: BrowserTarget): Promise<void> {
    const { targetId } = target
    const known = extensionPages.get(targetId)
    if (known) addTab(target, false)
    if (known !== undefined) return
    extensionPages.set(targetId, null)
    // It may have come in as an empty page.
    removeTab(targetId)
    const isTab = await tabTargets.find(targetId).then(
      (tabId) => tabId !== null,
      () => false,
    )
    if (!extensionPages.has(targetId)) return
    extensionPages.set(targetId, isTab)
    if (isTab) addTab(target, false)
  }

  function receive(event: DevToolsEvent): void {
    if (event.sessionId !== undefined && event.sessionId === popups.session) return popups.receive(event)
    tabTargets.receive(event)
    switch (event.method) {
      case 'Target.targetCreated':
      case 'Target.targetInfoChanged': {
        const { targetInfo: target } = event.params
        if (popups.claim(target)) return removeTab(target.targetId)
        if (target.type !== 'page') return
        if (isExtensionPageOf(target.url)) void addExtensionPage(target)
        else addTab(target, event.method === 'Target.targetCreated')
        return
      }
      case 'Target.targetDestroyed': {
        const { targetId } = event.params
        extensionPages.delete(targetId)
        if (!popups.forget(targetId)) removeTab(targetId)
        return
      }
      case 'Target.targetCrashed':
        if (event.params.targetId !== getSnapshot().activeId) return
        return patch({ standstill: 'crash', pageReady: false, loading: false, dialog: null })
    }
    if (event.sessionId === undefined || event.sessionId !== page.session) return
    switch (event.method) {
      case 'Page.frameStartedLoading':
        return patch({ loading: true })
      case 'Page.frameStoppedLoading':
        readTitles()
        return patch({ loading: false })
      case 'Page.frameResized':
        return void frames.measure()
      case 'Page.frameNavigated':
        void frames.measure()
        return void navigation.readHistory().catch(report)
      case 'Page.navigatedWithinDocument':
        return void navigation.readHistory().catch(report)
      case 'Page.javascriptDialogOpening':
        return showDialog(event.params, 'page')
      case 'Page.javascriptDialogClosed':
        return showDialog(null, 'page')
      case 'Page.screencastFrame':
        readTitles()
        return frames.receive(event.params, event.sessionId)
    }
  }

  function disconnect(): void {
    selection.drop()
    popups.close()
    patch({ status: 'disconnected', extensionsBusy: false })
  }

  const sessionOf = (kind: PageKind) => (kind === 'page' ? page.session : popups.session)
  const zoomOf = (kind: PageKind) => (kind === 'page' ? page.zoom : 1)

  return {
    ...extensions,
    ...createLists(call, sessionOf, zoomOf),
    getSnapshot,
    subscribe: store.subscribe,

    setActive(active) {
      if (active === isActive) return
      isActive = active
      const { status, loading, pageReady, activeId } = getSnapshot()
      if (active && status === 'ready' && !loading && !pageReady && openingTabs === 0) selectFirst()
      if (!active && activeId !== null) {
        void selection.detach()
        popups.close()
      }
    },

    select: (targetId) => void selection.select(targetId),

    async newTab(address = 'about:blank') {
      const { generation } = page
      openingTabs++
      const opened = await call('Target.createTarget', { url: address }).catch((error: unknown) => {
        // Whoever came to see it sees what there is.
        if (isActive && page.session === null && !getSnapshot().loading) selectFirst()
        report(error)
      })
      openingTabs--
      if (!opened) return null
      const { targetId } = opened
      if (page.generation === generation && !isClosed) {
        if (isActive) await selection.select(targetId)
        // Shown as soon as somebody looks.
        else patch({ activeId: targetId })
      }
      return targetId
    },

    closeTab(targetId) {
      call('Target.closeTarget', { targetId }).catch((error: unknown) => {
        // Whoever closes it twice has what they wanted.
        if (hasTab(targetId)) report(error)
      })
    },

    async navigate(text) {
      const { generation } = page
      try {
        const address = pageAddress(text)
        patch({ error: null })
        const { status, activeId } = getSnapshot()
        if (status === 'ready' && activeId === null) await this.newTab(address)
        else await navigation.navigate(address)
      } catch (error) {
        // What becomes of a tab that was left concerns no other one.
        if (page.generation === generation) report(error)
      }
    },

    reload() {
      const { standstill, activeId } = getSnapshot()
      const begin = async () => {
        await navigation.reload()
        // The new page knows nothing of what the crashed one was told.
        if (standstill === 'crash' && activeId !== null) await selection.select(activeId)
      }
      begin().catch(report)
    },
    travel: (step) => void navigation.travel(step).catch(report),
    resize: frames.resize,
    refit: frames.refit,

    async input(method, params, kind = 'page') {
      const session = sessionOf(kind)
      if (session === null || getSnapshot().status !== 'ready') return
      const isIdleMove = 'type' in params && params.type === 'mouseMoved' && !params.buttons
      if (kind === 'page' && !isIdleMove) frames.activity()
      const place = 'x' in params && { x: params.x / zoomOf(kind), y: params.y / zoomOf(kind) }
      try {
        await call<DevToolsMethod>(method, { ...params, ...place } as never, session)
      } catch (error) {
        // While a page asks something, it answers nothing else.
        const isAsking = error instanceof DevToolsTimeout && getSnapshot().dialog !== null
        if (sessionOf(kind) === session && !isAsking) report(error)
      }
    },

    answerDialog(accept, promptText = '') {
      const session = sessionOf(dialogOwner)
      const { dialog } = getSnapshot()
      if (session === null || dialog === null || dialog === answeredDialog) return
      answeredDialog = dialog
      call('Page.handleJavaScriptDialog', { accept, promptText }, session).catch((error: unknown) => {
        answeredDialog = null
        report(error)
      })
    },

    async copy(kind = 'page') {
      const session = sessionOf(kind)
      if (session === null) return ''
      const { result } = await call('Runtime.evaluate', { expression: selectionScript, returnByValue: true }, session)
      return typeof result.value === 'string' ? result.value : ''
    },

    async bringSelectedTabToFront() {
      const { activeId, pageReady, standstill, status } = getSnapshot()
      if (activeId === null || !(pageReady || standstill) || status !== 'ready') return false
      const { generation } = page
      try {
        await call('Target.activateTarget', { targetId: activeId })
        return page.generation === generation && !isClosed
      } catch (error) {
        report(error)
        return false
      }
    },

    streamExtensionPopup: popups.stream,
    closeExtensionPopup: popups.close,

    async close() {
      if (isClosed) return
      isClosed = true
      popups.close()
      await selection.detach()
      connection.close()
    },
  }
}
