import { join } from 'node:path'
import type { OperationName } from '#bridge/operations.ts'
import type { WindowMaterialState } from '#bridge/records.ts'
import type { MainWindow, Platform } from '#platform/contract.ts'
import { buildSettings } from '#shared/build-settings.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { sendPageEvent } from '../page-events.ts'
import type { AppearanceStore } from './appearance.ts'
import { createWindowDrag, usesManualWindowDrag, type WindowDrag } from './drag.ts'
import {
  chooseWindowMaterial,
  clearBackground,
  createWindowMaterial,
  firstBackground,
  type GlassLayer,
} from './material.ts'
import { createPageScript } from './page-script.ts'
import { linkContextMenu, windowPermissions } from './shell-rules.ts'
import { chooseFirstSize, keepWindowState, minimumSize, readSavedWindowState } from './window-state.ts'

/** What only some systems offer for a window. */
export interface WindowExtras {
  readonly glass?: GlassLayer
  readonly setVibrancy?: (vibrancy: 'sidebar' | null) => void
  readonly cursorPoint?: () => unknown
  readonly doubleClickAction?: () => string | null
}

export interface OpenMainWindow {
  readonly window: MainWindow
  materialState(): WindowMaterialState
  /** Null where the system drags the window. */
  readonly drag: WindowDrag | null
}

export interface MainWindowCollaborators {
  readonly platform: Pick<Platform, 'app' | 'windows' | 'theme' | 'opener' | 'clipboard'>
  readonly identity: ChannelIdentity
  readonly apiOrigin: string
  /** The built page, `index.html` first. */
  readonly pageFolder: string
  /** The bridge's operations that this machine can carry out. */
  readonly operations: readonly OperationName[]
  readonly appearance: AppearanceStore
  hasOrganization(): boolean
  /** The window stands, but its page is not loaded yet: the moment to answer its calls. */
  opened(main: OpenMainWindow): void
  closed(main: OpenMainWindow): void
  /** Closes what belongs to the page as loaded: its streams, browser views and sign-in attempts. */
  closePageWork(): void
  forgetRequests(pageId: string): void
  connectDevice?(): void
  disconnectDevice?(): void
  /** Quitting waits for this work. */
  track(work: Promise<unknown>): unknown
  extras?(window: MainWindow): WindowExtras
}

function wasAborted(error: unknown): boolean {
  const { code, message } = error as Partial<NodeJS.ErrnoException>
  return /ERR_ABORTED/.test(`${code} ${message}`)
}

async function openWindow(collaborators: MainWindowCollaborators, hasManualDrag: boolean) {
  const { platform, identity, apiOrigin, pageFolder, operations } = collaborators
  const { app, windows } = platform
  const stateFile = join(app.folder('userData'), 'window.json')
  const workAreas = await windows.workAreas()
  const saved = await readSavedWindowState(stateFile, workAreas)
  const { width, height } = saved ?? chooseFirstSize(workAreas)
  const window = await windows.create({
    title: identity.name,
    width,
    height,
    ...(saved?.x !== undefined && saved.y !== undefined && { x: saved.x, y: saved.y }),
    minimumWidth: minimumSize.width,
    minimumHeight: minimumSize.height,
    backgroundColor: firstBackground(chooseWindowMaterial(app.platform, app.osVersion)),
    pageOrigin: buildSettings.pageOrigin,
    pageFolder,
    script: createPageScript({
      apiOrigin,
      channel: identity.channel,
      platform: app.platform,
      hasManualDrag,
      operations,
    }),
    permissions: windowPermissions,
    allowLoopback: !app.isPackaged,
  })
  return { window, stateFile, isMaximized: saved?.maximized === true }
}

/** Keeps material and background in step with the page's appearance and the system's wishes. */
function followAppearance(window: MainWindow, collaborators: MainWindowCollaborators, extras: WindowExtras) {
  const { platform, appearance } = collaborators
  const { app, theme } = platform
  let state: WindowMaterialState = { material: 'opaque', dark: false }
  const material = createWindowMaterial({
    kind: chooseWindowMaterial(app.platform, app.osVersion),
    glass: extras.glass,
    setVibrancy: extras.setVibrancy,
    preferences: () => ({
      reducedTransparency: theme.prefersReducedTransparency() || !appearance.getSnapshot().translucent,
      highContrast: theme.usesHighContrast(),
    }),
    publish(chosen) {
      state = { material: chosen, dark: theme.usesDarkColors() }
      const background = chosen === 'glass' ? clearBackground : appearance.getSnapshot().background
      ignoreFailure(window.setBackgroundColor(background))
      sendPageEvent(window.page, 'onWindowMaterial', state)
    },
  })
  const endings = [appearance.subscribe(material.update)]
  const stopWaiting = window.page.onLoaded(() => {
    stopWaiting()
    material.update()
    endings.push(theme.onUpdated(material.update))
  })
  window.onBlur(material.blurred)
  window.onClosed(() => endings.forEach((end) => end()))
  return () => state
}

/** The page never leaves its own address; what it tried to open goes to the person's browser. */
function sendLinksOut(window: MainWindow, { opener, clipboard }: MainWindowCollaborators['platform']): void {
  const open = (address: string) => {
    const link = normalizeWebUrl(address)
    if (link) ignoreFailure(opener.openAddress(link))
  }
  const copy = (address: string) => ignoreFailure(clipboard.writeText(address))
  window.page.onOpenWindow(open)
  window.page.onNavigateAway(open)
  window.page.onLinkMenu(({ address, point }) => {
    const items = linkContextMenu(address, { open, copy })
    if (items.length > 0) ignoreFailure(window.popupMenu(items, point))
  })
}

function followDrag(window: MainWindow, { cursorPoint, doubleClickAction }: WindowExtras): WindowDrag {
  const drag = createWindowDrag(window, cursorPoint ?? (() => null), doubleClickAction ?? (() => null))
  for (const ended of [window.onBlur, window.onClosed, window.page.onGone]) ended(drag.end)
  return drag
}

export async function createMainWindow(collaborators: MainWindowCollaborators): Promise<OpenMainWindow> {
  const { platform, hasOrganization, opened, closed, closePageWork, forgetRequests, track } = collaborators
  const { app } = platform
  const hasManualDrag = usesManualWindowDrag(app.platform, app.osVersion)
  const { window, stateFile, isMaximized } = await openWindow(collaborators, hasManualDrag)
  const { page } = window
  const extras = collaborators.extras?.(window) ?? {}
  const main: OpenMainWindow = {
    window,
    materialState: followAppearance(window, collaborators, extras),
    drag: hasManualDrag ? followDrag(window, extras) : null,
  }
  opened(main)

  let isLoaded = false
  window.setBackgroundThrottling(!hasOrganization())
  window.onVisibilityChanged(() =>
    sendPageEvent(page, 'onWindowVisibility', window.isVisible() && !window.isMinimized()),
  )
  page.onLoading(closePageWork)
  page.onLoaded(() => (isLoaded = true))
  page.onGone(() => forgetRequests(page.id))
  window.onClosed(() => {
    closePageWork()
    closed(main)
    collaborators.disconnectDevice?.()
  })
  sendLinksOut(window, platform)
  if (isMaximized) ignoreFailure(window.maximize())
  keepWindowState(window, stateFile, track)

  try {
    await page.load()
  } catch (error) {
    const wasReloaded = wasAborted(error) && (page.isLoading() || isLoaded)
    if (!window.isDestroyed() && !wasReloaded) throw error
  }
  if (window.isDestroyed()) return main
  collaborators.connectDevice?.()
  if (!app.isPackaged) {
    const report = (label: string) => console.log(label, JSON.stringify(window.bounds()))
    report('[Quillmar window]')
    window.onMoved(() => report('[Quillmar window moved]'))
  }
  return main
}
