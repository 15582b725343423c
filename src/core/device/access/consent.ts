import type { LocalDeviceAccess } from './local-access.ts'
import { createLocalApprovalWatcher, type LocalApprovalWatcher, type WatcherQuestions } from './approval-watcher.ts'
import { ignoreFailure } from '../../ignore-failure.ts'

/** Watches for the questions of the device that is owned, and of no other. */
export interface Consent {
  readonly deviceId: string | null
  readonly watcher: LocalApprovalWatcher | null
  restore(deviceId: string | null): void
  close(): Promise<void>
}

export function createConsent(options: {
  find(deviceId: string): LocalDeviceAccess | null
  questionsFor(access: LocalDeviceAccess): WatcherQuestions
  /** The quit waits for it. */
  track(work: Promise<unknown>): void
}): Consent {
  let open: { readonly access: LocalDeviceAccess; readonly watcher: LocalApprovalWatcher } | null = null

  function close(): Promise<void> {
    const closed = open?.watcher.close() ?? Promise.resolve()
    open = null
    options.track(closed)
    return closed
  }

  return {
    get deviceId() {
      return open?.access.deviceId ?? null
    },
    get watcher() {
      return open?.watcher ?? null
    },
    restore(deviceId) {
      if (deviceId === null) return ignoreFailure(close())
      const access = options.find(deviceId)
      // Connected anew, the same device has another one.
      if (!access || access === open?.access) return
      // Two that watch would ask everything twice.
      ignoreFailure(close())
      const watcher = createLocalApprovalWatcher(access, options.questionsFor(access))
      open = { access, watcher }
      ignoreFailure(watcher.watch())
    },
    close,
  }
}
