import { join } from 'node:path'
import type { OperationName } from '#bridge/operations.ts'
import type { MainWindow, Platform, WindowOptions } from '#platform/contract.ts'
import { buildSettings } from '#shared/build-settings.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { isLoopbackHost, normalizeWebUrl } from '#shared/web-address.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { sendPageEvent } from '../page-events.ts'
import { type AppearanceStore, defaultAppearance } from './appearance.ts'
import { createPageScript } from './page-script.ts'
import type { LastViewStore } from './last-view.ts'
import { linkContextMenu, windowPermissions } from './shell-rules.ts'
import { chooseFirstSize, fitSavedWindowState, keepWindowState, minimumSize, readWindowState } from './window-state.ts'

export interface MainWindowCollaborators {
  readonly platform: Pick<Platform, 'app' | 'windows' | 'opener' | 'clipboard'>
  readonly identity: ChannelIdentity
  readonly apiOrigin: string
  readonly voiceOrigin: string
  /** The built page, `index.html` first. */
  readonly pageFolder: WindowOptions['pageFolder']
  /** The bridge's operations that this machine can carry out. */
  readonly operations: readonly OperationName[]
  readonly appearance: AppearanceStore
  readonly lastView: Pick<LastViewStore, 'document'>
  hasOrganization(): boolean
  /** The window stands, but its page is not loaded yet: the moment to answer its calls. */
  opened(window: MainWindow): void
  closed(window: MainWindow): void
  /** Closes what belongs to the page as loaded: its streams, browser views and sign-in attempts. */
  closePageWork(): void
  forgetRequests(pageId: string): void
  connectDevice?(): void
  disconnectDevice?(): void
  /** Quitting waits for this work. */
  track(work: Promise<unknown>): unknown
}

function wasAborted(error: unknown): boolean {
  const { code, message } = error as Partial<NodeJS.ErrnoException>
  return /ERR_ABORTED/.test(`${code} ${message}`)
}

async function openWindow(collaborators: MainWindowCollaborators) {
  const { platform, identity, apiOrigin, voiceOrigin, pageFolder, operations } = collaborators
  const { app, windows } = platform
  const stateFile = join(app.folder('userData'), 'window.json')
  const saved = await readWindowState(stateFile)
  const window = await windows.create({
    title: identity.name,
    choosePlace: (workAreas) => fitSavedWindowState(saved, workAreas) ?? chooseFirstSize(workAreas),
    minimumWidth: minimumSize.width,
    minimumHeight: minimumSize.height,
    backgroundColor: defaultAppearance.background,
    pageOrigin: buildSettings.pageOrigin,
    pageFolder,
    document: collaborators.lastView.document,
    script: createPageScript({
      apiOrigin,
      voiceOrigin,
      channel: identity.channel,
      platform: app.platform,
      operations,
    }),
    permissions: windowPermissions,
    // The agents' computers are where the service is.
    allowLoopback: [apiOrigin, voiceOrigin].some((origin) => isLoopbackHost(new URL(origin).hostname)),
  })
  return { window, stateFile }
}

/** What shows through while the page is drawn anew. */
function followBackground(window: MainWindow, appearance: AppearanceStore): void {
  const stop = appearance.subscribe(() => ignoreFailure(window.setBackgroundColor(appearance.getSnapshot().background)))
  window.onClosed(stop)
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

export async function createMainWindow(collaborators: MainWindowCollaborators): Promise<MainWindow> {
  const { platform, hasOrganization, opened, closed, closePageWork, forgetRequests, track } = collaborators
  const { app } = platform
  const { window, stateFile } = await openWindow(collaborators)
  const { page } = window
  followBackground(window, collaborators.appearance)
  opened(window)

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
    closed(window)
    collaborators.disconnectDevice?.()
  })
  sendLinksOut(window, platform)
  keepWindowState(window, stateFile, track)

  try {
    await page.load()
  } catch (error) {
    const wasReloaded = wasAborted(error) && (page.isLoading() || isLoaded)
    if (!window.isDestroyed() && !wasReloaded) throw error
  }
  if (window.isDestroyed()) return window
  collaborators.connectDevice?.()
  if (!app.isPackaged) {
    const report = (label: string) => console.log(label, JSON.stringify(window.bounds()))
    report('[Quillmar window]')
    window.onMoved(() => report('[Quillmar window moved]'))
  }
  return window
}
