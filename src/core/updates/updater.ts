import type { UpdateStatus } from '#bridge/records.ts'
import type { UpdateFramework } from '#platform/contract.ts'
import { singleFlight } from '#shared/single-flight.ts'
import type { Fetch } from '../service/platform-fetch.ts'
import type { StartUpdateDownload, UpdateDownload } from './download-bridge.ts'
import { checkUpdateFeed, isNewerVersion, type Release, updateFeedUrl, type UpdatePlatform } from './feed.ts'
import type { RecordUpdate } from './log.ts'
import { createUpdateStatus, type NextStatus } from './status.ts'

interface UpdaterCollaborators {
  readonly platform: UpdatePlatform
  readonly version: string
  readonly supported: boolean
  /** False for a copy that the update framework did not install. */
  readonly installed: boolean
  /** Windows only: opens the installer's address in the default browser. */
  readonly openInstaller?: (() => Promise<void>) | undefined
  /** macOS only. */
  readonly download?: StartUpdateDownload | undefined
  readonly record: RecordUpdate
  beforeRestart(): Promise<void>
  restartFailed(): Promise<void>
  readonly native: UpdateFramework
  readonly fetch: Fetch
  changed(status: UpdateStatus): void
  /** Monotonic, in milliseconds. */
  now(): number
  readonly downloadOrigin?: string
}

export interface AppUpdater {
  getStatus(): UpdateStatus
  check(): Promise<UpdateStatus>
  install(): Promise<UpdateStatus>
  downloadInstaller(): Promise<void>
  dispose(): void
}

const messages = {
  check: 'Could not check for updates. Try again.',
  download: 'Could not download the update. Try again.',
  prepare: 'Could not prepare the update. Try again.',
  restart: 'Could not restart to install the update. Try again.',
  recovery: 'Could not restore the computer connection after the update failed. Open Devices to reconnect.',
  installerNeeded: 'Install Quillmar to enable automatic updates.',
  installerOpened: 'Installer opened in your browser. Run setup, then launch Quillmar from Start.',
}

const feedLimitMs = 20_000

function initialStatus(supported: boolean, installed: boolean): NextStatus {
  if (!supported) return { state: 'disabled' }
  return installed ? { state: 'idle' } : { state: 'installer-required', message: messages.installerNeeded }
}

export function createAppUpdater(collaborators: UpdaterCollaborators): AppUpdater {
  const { platform, version, supported, installed, download, record, changed, now, native, fetch } = collaborators
  const { beforeRestart, restartFailed, downloadOrigin } = collaborators
  const isWindows = platform === 'win32-x64'
  const openInstaller = supported && isWindows ? collaborators.openInstaller : undefined
  const initial = initialStatus(supported, installed)
  const status = createUpdateStatus({
    initial,
    version,
    hasInstaller: openInstaller !== undefined,
    record,
    changed,
    now,
  })

  let isDisposed = false
  let isRestarting = false
  let release: Release | null = null
  let bridge: UpdateDownload | null = null
  /** Moves on with every new event, so that an older check's result is dropped. */
  let generation = 0
  /** Moves on whenever a download ends, so that its late progress is dropped. */
  let downloadId = 0

  const state = () => status.get().state
  const availableVersion = () => status.get().availableVersion ?? release?.version
  function set(next: NextStatus): void {
    if (!isDisposed) status.set(next)
  }
  const fail = (message: string) => set({ state: 'error', availableVersion: availableVersion(), message })

  function releaseBridge(): void {
    downloadId++
    bridge?.dispose()
    bridge = null
  }

  async function readFeed(): Promise<Release> {
    const answer = await fetch(updateFeedUrl(platform, downloadOrigin), {
      headers: { Accept: 'application/json' },
      redirect: 'error',
      cache: 'no-store',
      signal: AbortSignal.timeout(feedLimitMs),
    })
    if (!answer.ok) {
      await answer.body?.cancel()
      throw new Error('Update feed unavailable')
    }
    return checkUpdateFeed(await answer.json(), platform, downloadOrigin)
  }

  async function startDownload(): Promise<void> {
    generation++
    releaseBridge()
    const ownId = downloadId
    const isCurrent = () => !isDisposed && downloadId === ownId
    const wanted = release
    status.startRound()
    set({ state: 'downloading', availableVersion: availableVersion() })
    try {
      if (isWindows) {
        native.setFeedAddress(wanted ? new URL('.', wanted.url).href : updateFeedUrl(platform, downloadOrigin))
      } else if (download && wanted) {
        const started = await download(wanted, ({ complete, receivedBytes, totalBytes }) => {
          if (!isCurrent() || (state() !== 'downloading' && state() !== 'preparing')) return
          set({
            state: complete ? 'preparing' : 'downloading',
            availableVersion: wanted.version,
            receivedBytes,
            totalBytes,
          })
        })
        if (!isCurrent()) return started.dispose()
        bridge = started
        native.setFeedAddress(started.url, { json: true })
      } else {
        native.setFeedAddress(updateFeedUrl(platform, downloadOrigin), { json: true })
      }
      native.checkForUpdates()
    } catch {
      if (!isCurrent()) return
      releaseBridge()
      fail(messages.download)
    }
  }

  const runCheck = singleFlight(async () => {
    status.startRound()
    const ownGeneration = ++generation
    const isCurrent = () => !isDisposed && generation === ownGeneration
    const known = status.get().availableVersion
    set({ state: 'checking', availableVersion: known })
    try {
      const found = await readFeed()
      const isNewer = isNewerVersion(found.version, version)
      if (isCurrent()) {
        release = found
        set(isNewer ? { state: 'available', availableVersion: found.version } : { state: 'current' })
        if (isNewer) void startDownload()
      }
    } catch {
      if (isCurrent()) set({ state: 'error', availableVersion: known, message: messages.check })
    }
    return status.get()
  })

  async function check(): Promise<UpdateStatus> {
    const isBusy = ['disabled', 'installer-required', 'ready', 'downloading', 'preparing'].includes(state())
    return isDisposed || isBusy ? status.get() : runCheck()
  }

  let recovery: Promise<boolean> | null = null
  function recover(): Promise<boolean> {
    recovery ??= restartFailed()
      .then(
        () => true,
        () => {
          fail(messages.recovery)
          return false
        },
      )
      .finally(() => {
        recovery = null
      })
    return recovery
  }

  async function restart(): Promise<void> {
    try {
      await beforeRestart()
      if (isDisposed || state() !== 'ready') throw new Error('Update state changed')
      isRestarting = true
      native.quitAndInstall()
    } catch {
      isRestarting = false
      if (await recover()) fail(messages.restart)
    }
  }

  async function downloadInstaller(): Promise<void> {
    if (isDisposed || !openInstaller) throw new Error('Installer download is unavailable')
    await openInstaller()
  }

  const install = singleFlight(async () => {
    await recovery
    if (isRestarting || isDisposed || !supported) return status.get()
    switch (state()) {
      case 'installer-required':
        await downloadInstaller()
        set({ state: 'installer-required', message: messages.installerOpened })
        break
      case 'ready':
        await restart()
        break
      case 'downloading':
      case 'preparing':
        break
      case 'available':
        void startDownload()
        break
      default:
        await check()
    }
    return status.get()
  })

  function onError(): void {
    releaseBridge()
    const wasRestarting = isRestarting
    isRestarting = false
    if (state() === 'ready' && !wasRestarting) return
    generation++
    const during = state() === 'preparing' ? messages.prepare : messages.download
    fail(wasRestarting ? messages.restart : during)
    if (wasRestarting) void recover()
  }

  const endings =
    initial.state === 'idle'
      ? [
          native.onError(onError),
          native.onAvailable(() => {
            if (state() === 'preparing' || state() === 'ready') return
            generation++
            set({ state: 'downloading', availableVersion: availableVersion() })
          }),
          native.onNotAvailable(() => {
            generation++
            releaseBridge()
            set({ state: 'current' })
          }),
          native.onDownloaded(({ releaseName }) => {
            generation++
            releaseBridge()
            set({ state: 'ready', availableVersion: releaseName || availableVersion() })
          }),
        ]
      : []

  return {
    getStatus: status.get,
    check,
    install,
    downloadInstaller,
    dispose() {
      isDisposed = true
      generation++
      releaseBridge()
      for (const end of endings) end()
    },
  }
}
