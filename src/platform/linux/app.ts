import { mkdirSync } from 'node:fs'
import { homedir, hostname, release, tmpdir } from 'node:os'
import { join } from 'node:path'
import { type App, type FolderName, NotAvailable, type QuitRequest } from '../contract.ts'
import { createEvent } from '../event.ts'
import { type InstanceLock, lockInstance } from './instance-lock.ts'

export interface AppOptions {
  readonly version: string
  readonly isPackaged: boolean
  readonly resourcesFolder: string
  /** What starts the application anew; without arguments of its own. */
  readonly launcher: string
  /** Our entry in the application menu. Only what is installed has one. */
  readonly menuEntry?: string
  readonly arguments: readonly string[]
}

export interface LinuxApp extends App {
  name(): string
  allWindowsClosed(): void
}

/** A relative folder there is to be ignored. */
function configFolder(): string {
  const named = process.env.XDG_CONFIG_HOME
  return named?.startsWith('/') ? named : join(homedir(), '.config')
}

export function createApp(options: AppOptions, closeWindows: () => Promise<void>): LinuxApp {
  const events = {
    allWindowsClosed: createEvent(),
    beforeQuit: createEvent<QuitRequest>(),
    willQuit: createEvent(),
    secondInstance: createEvent<{ readonly arguments: readonly string[]; refuse(): void }>(),
  }
  const added: string[] = []
  const folders = new Map<FolderName, string>()
  let hasListener = false
  let name = 'Quillmar'
  let lock: InstanceLock | null = null
  let isQuitting = false

  const switchOf = (wanted: string) => {
    const start = `--${wanted}`
    return [...options.arguments, ...added].find((item) => item === start || item.startsWith(`${start}=`))
  }

  const folder = (wanted: FolderName): string => {
    const set = folders.get(wanted)
    if (set !== undefined) return set
    switch (wanted) {
      case 'applicationData':
        return configFolder()
      case 'userData':
        return join(folder('applicationData'), name)
      case 'browsingData':
        return folder('userData')
      case 'logs':
        return join(folder('userData'), 'logs')
      case 'temporary':
        return tmpdir()
      case 'home':
        return homedir()
      case 'resources':
        return options.resourcesFolder
    }
  }

  const end = async () => {
    isQuitting = true
    // A start from now on waits for our end and takes our place, instead of handing itself over to nobody.
    lock?.stopListening()
    try {
      await closeWindows()
      events.willQuit.raise()
    } catch (error) {
      console.error(error)
      process.exitCode = 1
    }
    process.exit()
  }

  const quit = (isDemanded = false) => {
    if (isQuitting) return
    let isCancelled = false
    events.beforeQuit.raise({ isDemanded, cancel: () => (isCancelled = true) })
    if (!isCancelled) void end()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit(true))

  return {
    platform: process.platform,
    isPackaged: options.isPackaged,
    version: options.version,
    osVersion: release(),
    hostName: hostname(),
    arguments: options.arguments,
    launcher: options.launcher,
    interpreter: process.execPath,
    hasSwitch: (wanted) => switchOf(wanted) !== undefined,
    switchValue(wanted) {
      const found = switchOf(wanted)
      return found?.startsWith(`--${wanted}=`) ? found.slice(wanted.length + 3) : undefined
    },
    appendSwitch: (wanted, value) => void added.push(`--${wanted}=${value}`),
    name: () => name,
    setName(next) {
      name = next
    },
    folder,
    setFolder: (wanted, path) => void folders.set(wanted, path),
    isInstallerEvent: () => false,
    async requestSingleInstanceLock() {
      if (lock) return true
      mkdirSync(folder('userData'), { recursive: true, mode: 0o700 })
      lock = await lockInstance(join(folder('userData'), 'instance'), options.arguments, (list) => {
        // Whoever comes too early tries again.
        let isTaken = hasListener
        events.secondInstance.raise({ arguments: list, refuse: () => (isTaken = false) })
        return isTaken
      })
      return lock !== null
    },
    onSecondInstance(listener) {
      hasListener = true
      return events.secondInstance.subscribe(listener)
    },
    onAllWindowsClosed: events.allWindowsClosed.subscribe,
    onBeforeQuit: events.beforeQuit.subscribe,
    onWillQuit: events.willQuit.subscribe,
    quit: () => quit(),
    async registerScheme(scheme) {
      if (!options.menuEntry) throw new NotAvailable('Only an installed application can open links.')
      const { registerScheme } = await import('./scheme.ts')
      await registerScheme(scheme, options.menuEntry)
    },
    allWindowsClosed() {
      if (!isQuitting) events.allWindowsClosed.raise()
    },
  }
}
