import { createSerialQueue } from '#shared/serial-queue.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import type { DeviceConnectionManager } from './manager.ts'
import { couldNotReconnect, type DeviceWarning, reconnectDevice } from './reconnect.ts'

/** Keeps this computer connected while the window is open, one step after another. */
export interface DeviceSynchronization {
  readonly warning: DeviceWarning | null
  /** It was asked for when nothing could be connected, as while the person is asked whether to quit. */
  readonly isDue: boolean
  setWarning(warning: DeviceWarning | null): void
  /** Never rejects: what fails becomes a warning. */
  open(force?: boolean): Promise<void>
  close(): Promise<void>
  idle(): Promise<void>
}

const backgroundNotRestored: DeviceWarning = {
  message: 'Background startup could not reconnect. Open Devices to try again.',
  connectionRetryable: false,
}

export function createDeviceSynchronization(options: {
  readonly connection: DeviceConnectionManager
  /** False while nobody is signed in, the window is closed, or the application ends. */
  isAllowed(): boolean
  restoreConsent(deviceId: string | null): void
  closeConsent(): Promise<void>
  /** Starts what the person wants to go on without the window. */
  reconcileBackground(): Promise<void>
  changed(): void
}): DeviceSynchronization {
  const { connection, isAllowed, restoreConsent, closeConsent, changed } = options
  const steps = createSerialQueue()
  let warning: DeviceWarning | null = null
  let isDue = false

  async function connect(force: boolean): Promise<void> {
    isDue = !isAllowed()
    if (isDue) return
    const before = warning
    const next = await reconnectDevice({ connection, force, restoreConsent, changed })
    // Another way may have told something newer meanwhile.
    if (warning === before) warning = next
    if (!warning) void restoreBackground()
  }

  /** What starts there may take long, or never come, and nobody waits for it: a quit least of all. */
  async function restoreBackground(): Promise<void> {
    try {
      await options.reconcileBackground()
    } catch {
      warning ??= backgroundNotRestored
      changed()
    }
  }

  const run = (step: () => Promise<void>) =>
    steps.run(async () => {
      try {
        await step()
      } catch {
        warning = couldNotReconnect(true)
      }
      changed()
    })

  return {
    get warning() {
      return warning
    },
    get isDue() {
      return isDue
    },
    setWarning(next) {
      warning = next
    },
    open: (force = false) => run(() => connect(force)),
    close() {
      ignoreFailure(connection.cancelWindowOperations())
      const closed = closeConsent()
      return run(async () => {
        try {
          await closed
          // One may have been opened since.
          await closeConsent()
        } finally {
          await connection.suspend()
        }
      })
    },
    idle: steps.idle,
  }
}
