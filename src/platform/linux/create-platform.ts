import { join } from 'node:path'
import type { Platform } from '../contract.ts'
import { type AppOptions, createApp, type LinuxApp } from './app.ts'
import { createClipboard } from './clipboard.ts'
import { dialogs } from './dialogs.ts'
import { createNetwork } from './network.ts'
import { createNotifier } from './notifications.ts'
import { createWebViews } from './embedded-view/web-views.ts'
import { opener } from './opener.ts'
import { createPower } from './power.ts'
import { createQuestions } from './questions/questions.ts'
import { createSecretStore } from './secret-store.ts'
import { tray } from './tray.ts'
import { updateFramework } from './update-framework.ts'
import { createWindows, type LinuxWindows } from './windows.ts'

export interface LinuxPlatformOptions extends Pick<
  AppOptions,
  'version' | 'isPackaged' | 'resourcesFolder' | 'menuEntry'
> {
  /** What login services and the URL scheme start: a program that needs no arguments of its own. */
  readonly launcher?: string
  /** Everything after the executable and its script. */
  readonly arguments?: readonly string[]
  readonly chromiumSwitches?: readonly string[]
}

export function createLinuxPlatform(options: LinuxPlatformOptions): Platform {
  const app: LinuxApp = createApp(
    { launcher: process.execPath, arguments: process.argv.slice(2), ...options },
    async () => {
      await Promise.all([questions.closeAll(), windows.closeAll(), webViews.release()])
    },
  )
  const windows: LinuxWindows = createWindows(app, options.chromiumSwitches ?? [])
  windows.onAllClosed(app.allWindowsClosed)
  const webViews = createWebViews({
    folder: () => join(app.folder('browsingData'), 'web-pages'),
    // The store that also holds the sign-in.
    secretStore: () => (app.switchValue('password-store') === 'basic' ? 'basic' : 'gnome-libsecret'),
    extraSwitches: options.chromiumSwitches ?? [],
    stage: () => windows.current()?.stage ?? null,
  })
  const questions = createQuestions({
    owner: windows.current,
    applicationName: app.name,
    profileFolder: () => join(app.folder('userData'), 'questions'),
    isHeadless: () => app.hasSwitch('headless'),
    extraSwitches: options.chromiumSwitches ?? [],
  })

  return {
    app,
    windows,
    webViews,
    secretStore: createSecretStore({
      applicationName: app.name,
      wantedBackend: () => app.switchValue('password-store'),
    }),
    notifier: createNotifier(app.name, options.menuEntry),
    tray,
    clipboard: createClipboard(windows.current),
    opener,
    dialogs,
    questions,
    power: createPower(),
    network: createNetwork(),
    updateFramework,
  }
}
