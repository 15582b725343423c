import type { UpdateStatus } from '#bridge/records.ts'
import type { UpdateLogEntry } from './log.ts'

export type NextStatus = Omit<UpdateStatus, 'currentVersion' | 'installerAvailable'>

interface StatusCollaborators {
  readonly initial: NextStatus
  readonly version: string
  readonly hasInstaller: boolean
  record(entry: UpdateLogEntry): unknown
  changed(status: UpdateStatus): void
  now(): number
}

/** The updater's status; every change of its state leaves a line in the log. */
export function createUpdateStatus(collaborators: StatusCollaborators) {
  const { initial, version, hasInstaller, record, changed, now } = collaborators
  const complete = (next: NextStatus): UpdateStatus => ({
    ...next,
    currentVersion: version,
    ...(hasInstaller && { installerAvailable: true }),
  })
  let status = complete(initial)
  let phaseStart = now()
  let roundStart = phaseStart

  return {
    get: () => status,
    /** A check or a download begins. */
    startRound() {
      phaseStart = now()
      roundStart = phaseStart
    },
    set(next: NextStatus) {
      if (next.state !== status.state) {
        const time = now()
        record({
          state: next.state,
          previousState: status.state,
          phaseMs: Math.round(time - phaseStart),
          elapsedMs: Math.round(time - roundStart),
          currentVersion: version,
          availableVersion: next.availableVersion,
          receivedBytes: next.receivedBytes ?? status.receivedBytes,
          totalBytes: next.totalBytes ?? status.totalBytes,
        })
        phaseStart = time
      }
      status = complete(next)
      changed(status)
    },
  }
}
