import { mkdirSync, symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { DevToolsConnection, DevToolsSession } from '../../devtools/connection.ts'
import { startBrowserProcess } from '../chromium.ts'
import { guardDocuments, type PageOwner } from './document-guard.ts'
import { openClipboard, type PartitionClipboard } from './partition-clipboard.ts'

export interface PartitionOptions {
  readonly folder: string
  /** The store that holds the key of its cookies, by the browser's own name. Another one would lose them. */
  readonly secretStore: string
  readonly extraSwitches: readonly string[]
}

export interface PartitionPage {
  readonly id: string
  readonly session: DevToolsSession
  /** A click in that frame asks for a new tab. */
  announceWindow(frameId: string, address: string): void
  close(): Promise<void>
}

/** The browser without a window that holds the pages of one partition. */
export interface PartitionBrowser {
  readonly connection: DevToolsConnection
  readonly clipboard: PartitionClipboard
  readonly ended: Promise<unknown>
  openPage(owner: PageOwner): Promise<PartitionPage>
  /** This page is seen now. */
  setFront(pageId: string): void
  close(): Promise<void>
}

/** Everything that a page may ask for. */
const permissions = [
  'geolocation',
  'notifications',
  'camera',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'midi',
  'storage-access',
  'local-fonts',
  'window-management',
  'idle-detection',
  'background-sync',
  'screen-wake-lock',
  'payment-handler',
]

const unusedFeatures = [
  // Two pages of the browser's own that nobody sees, and half of its start.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  // Pages that load before anybody asks for them.
  'Prerender2',
  // A process in reserve, for a page that comes a moment sooner.
  'SpareRendererForSitePerProcess',
  'NetworkTimeServiceQuerying',
]

function switches({ secretStore, extraSwitches }: PartitionOptions): string[] {
  const language = new Intl.DateTimeFormat().resolvedOptions().locale
  return [
    '--headless=new',
    `--password-store=${secretStore}`,
    '--no-startup-window',
    // It would load a failed page again by itself, under the hands of the person.
    '--disable-auto-reload',
    `--accept-lang=${[...new Set([language, language.split('-')[0]])].join(',')}`,
    `--disable-features=${unusedFeatures.join(',')}`,
    // A page that asks to share the screen would wait for a dialog that nobody sees, and take no more clicks.
    '--disable-blink-features=GetDisplayMedia',
    // A process less. On Linux it has no sandbox of its own that would be lost.
    '--enable-features=NetworkServiceInProcess2',
    // The size of a page comes from its metrics; this only costs memory.
    '--screen-info={800x600}',
    // Pictures are never sharper than the browser's own scale, whatever the metrics of a page say.
    '--force-device-scale-factor=4',
    ...extraSwitches,
  ]
}

/** A mail link starts a program at once, even from a redirect, and no event comes before. It finds one that does nothing. */
function withoutPrograms(folder: string): NodeJS.ProcessEnv {
  const programs = join(folder, 'no-programs')
  mkdirSync(programs, { recursive: true, mode: 0o700 })
  for (const name of ['xdg-open', 'xdg-email']) {
    try {
      symlinkSync('/bin/false', join(programs, name))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
  return { ...process.env, PATH: `${programs}${delimiter}${process.env.PATH}` }
}

export async function openPartition(options: PartitionOptions): Promise<PartitionBrowser> {
  const { folder } = options
  const chromium = startBrowserProcess({
    profileFolder: folder,
    switches: switches(options),
    environment: withoutPrograms(folder),
  })
  const { connection, ended } = chromium
  const { browser } = connection
  const guard = guardDocuments(browser)

  const openPage = async (owner: PageOwner): Promise<PartitionPage> => {
    // A window of its own, or it stands still as soon as another page comes to the front.
    const { targetId } = await browser.send<{ targetId: string }>('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
    })
    guard.add(targetId, owner)
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    return {
      id: targetId,
      session: connection.session(sessionId),
      announceWindow: (openerFrameId, url) => guard.announceWindow({ openerId: targetId, openerFrameId, url }),
      async close() {
        guard.remove(targetId)
        await browser.send('Target.closeTarget', { targetId })
      },
    }
  }

  try {
    await Promise.all([
      guard.install(),
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true }),
      ...permissions.map((name) =>
        browser
          .send('Browser.setPermission', { permission: { name }, setting: 'denied' })
          // Another version of the browser does not know it, and refuses it without a prompt.
          .catch(() => undefined),
      ),
    ])
    // It also keeps the browser alive while there is no other page.
    const { session } = await openPage({ mayNavigate: () => true })
    const clipboard = await openClipboard(browser, session)
    guard.clipboardOpened()
    return { connection, clipboard, ended, openPage, setFront: guard.setFront, close: chromium.close }
  } catch (error) {
    await chromium.close()
    const { complaint } = await ended
    throw complaint ? new Error(`The browser for web pages did not start. It says: ${complaint}`) : error
  }
}
