import { pause } from '#shared/clock.ts'
import { type MainWindow, menuSeparator, type WindowOptions } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { createEvent } from '../event.ts'
import type { BrowserWindow } from './browser-window.ts'
import { editLabels, editText } from './edit-text.ts'
import { createStage, type Stage } from './embedded-view/stage.ts'
import { createPageGuard } from './page-guard.ts'
import type { GuardReport } from './page-scripts/guard-page.ts'
import { createWindowPage } from './page.ts'
import { trackWindowBounds } from './window-bounds.ts'

/** A page that is busy for longer does not keep the application from ending. */
const longestAnswer = 2000

export interface LinuxWindow extends MainWindow {
  readonly session: DevToolsSession
  /** Of the browser that shows it. */
  readonly processId: number | undefined
  readonly pageFolder: WindowOptions['pageFolder']
  copyText(text: string): Promise<boolean>
  /** Where web pages are shown in it. */
  readonly stage: Stage
}

function parseColor(color: string) {
  const [r = 255, g = 255, b = 255] = (color.match(/[\da-f]{2}/gi) ?? []).map((part) => parseInt(part, 16))
  return { r, g, b, a: 1 }
}

/** Makes a window of ours out of the blank one: everything is in force before the page's first script. */
export async function createMainWindow(blank: BrowserWindow, options: WindowOptions): Promise<LinuxWindow> {
  const { chromium, session, pageId } = blank
  const { browser } = chromium.connection
  const events = {
    blur: createEvent(),
    focus: createEvent(),
    visibility: createEvent(),
    close: createEvent(),
    closed: createEvent(),
  }
  let isFocused = false
  let isPageVisible = true
  let isClosing = false
  let isDestroyed = false

  const place = trackWindowBounds(browser, blank, options)
  const guard = createPageGuard(session, pageId, (report) => take(report))
  const stage = createStage(session, guard)
  const view = createWindowPage(session, pageId, options, stage)
  let contentSize = { width: 0, height: 0 }

  const isVisible = () => !isDestroyed && isPageVisible
  const isMinimized = () => place.state() === 'minimized'
  let lastVisibility = 'true,false'
  const reportVisibility = () => {
    const visibility = [isVisible(), isMinimized()].join()
    if (visibility === lastVisibility) return
    lastVisibility = visibility
    events.visibility.raise()
  }

  function take(report: GuardReport): void {
    switch (report.type) {
      case 'state': {
        const wasFocused = isFocused
        const wasVisible = isPageVisible
        isFocused = report.isFocused
        isPageVisible = report.isVisible
        contentSize = { width: report.width, height: report.height }
        if (wasFocused !== isFocused) (isFocused ? events.focus : events.blur).raise()
        if (wasVisible !== isPageVisible) {
          place.refresh().then(reportVisibility, () => undefined)
        }
        return
      }
      case 'resize':
        contentSize = { width: report.width, height: report.height }
        return place.pageResized()
      case 'move':
        // The window is closing when this fails.
        return void place.refresh().catch(() => undefined)
      case 'navigate':
        return view.navigationAttempted(report.address)
      case 'open':
        return view.windowAttempted(report.address)
      case 'linkMenu':
        return view.linkMenuAsked(report.address, { x: report.x, y: report.y })
      case 'textMenu':
        return void offerEditing(report).catch(() => undefined)
      case 'webPage':
        return stage.take(report.message)
    }
  }

  async function offerEditing({ commands, x, y }: GuardReport & { type: 'textMenu' }): Promise<void> {
    const labels = commands.map((command) => editLabels[command])
    const chosen = commands[await guard.showMenu(labels, x, y)]
    if (chosen) await editText(session, chosen)
  }

  const grantPermissions = () => {
    const grant = (permissions: string[]) =>
      browser.send('Browser.grantPermissions', { origin: options.pageOrigin, permissions })
    const wanted = options.permissions.includes('microphone') ? ['audioCapture'] : []
    // Without it a connection to this machine waits for an answer to a prompt; older browsers ask nothing.
    return options.allowLoopback ? grant([...wanted, 'loopbackNetwork']).catch(() => grant(wanted)) : grant(wanted)
  }
  const setBackgroundColor = async (color: string) => {
    await session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(color) })
  }

  // Sent together, in this order.
  const inForce = Promise.all([
    place.start(),
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    // Otherwise the browser keeps the stack of every error that the page creates, and reads its scripts again for that.
    session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    grantPermissions(),
    guard.install(),
    view.install(),
    browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
    setBackgroundColor(options.backgroundColor),
  ])
  view.setOut(inForce)
  await inForce

  const closing = () => {
    if (isClosing) return
    isClosing = true
    events.close.raise()
    isDestroyed = true
    place.stop()
    view.closed()
  }

  place.onStateChanged(reportVisibility)
  browser.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
    if (targetId === pageId) view.crashed()
  })
  browser.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
    if (targetId !== pageId) return
    closing()
    chromium.close().catch(() => undefined)
  })
  session.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
    // The browser's own question would hold the page still. The page asks in its own words.
    if (type === 'beforeunload') session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => undefined)
  })
  browser.on<{ guid: string; url: string }>('Browser.downloadWillBegin', ({ guid, url }) => {
    // The page saves files of its own making; nothing else may reach the disk.
    if (url.startsWith(`blob:${options.pageOrigin}/`) || url.startsWith('data:')) return
    browser.send('Browser.cancelDownload', { guid }).catch(() => undefined)
  })
  void chromium.ended.then(() => {
    closing()
    events.closed.raise()
  })

  return {
    session,
    processId: chromium.processId,
    pageFolder: options.pageFolder,
    page: view.page,
    bounds: place.bounds,
    normalBounds: place.normalBounds,
    isMaximized: place.isMaximized,
    isMinimized,
    isFullScreen: () => place.state() === 'fullscreen',
    isVisible,
    isDestroyed: () => isDestroyed,
    isFocused: () => isFocused && !isDestroyed,
    maximize: () => place.setState('maximized'),
    restore: () => place.setState('normal'),
    minimize: () => place.setState('minimized'),
    setPosition: place.setPosition,
    async show() {
      await session.send('Page.bringToFront')
    },
    async focus() {
      await session.send('Page.bringToFront')
    },
    setBackgroundColor,
    // The browser takes this only at its start, where throttling is off for good.
    setBackgroundThrottling: () => undefined,
    contentSize: () => contentSize,
    async popupMenu(items, point) {
      const labels = items.map((item) => (item === menuSeparator ? null : item.label))
      const chosen = items[await guard.showMenu(labels, point.x, point.y)]
      if (chosen !== menuSeparator) chosen?.run()
    },
    canLeave: () => Promise.race([guard.askToLeave().catch(() => true), pause(longestAnswer).then(() => true)]),
    async close() {
      closing()
      await chromium.close()
    },
    onBlur: events.blur.subscribe,
    onFocus: events.focus.subscribe,
    onVisibilityChanged: events.visibility.subscribe,
    onMoved: place.onMoved,
    onResized: place.onResized,
    onClose: events.close.subscribe,
    onClosed: events.closed.subscribe,
    copyText: guard.copyText,
    stage,
  }
}
