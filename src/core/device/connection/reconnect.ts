import { DeviceRevokedError } from '../registry/pair-device.ts'
import type { DeviceConnectionManager } from './manager.ts'
import { DeviceWorkStopped } from './window-lease.ts'

/** What the person reads in Devices while something is wrong with this computer's connection. */
export interface DeviceWarning {
  readonly message: string
  readonly connectionRetryable: boolean
  readonly automaticRetry?: boolean
}

export const couldNotReconnect = (automaticRetry: boolean): DeviceWarning => ({
  message: 'This computer could not reconnect. Open Devices and connect it again.',
  connectionRetryable: true,
  automaticRetry,
})

/** One attempt to have this computer connected again. It never fails: what is wrong becomes a warning. */
export async function reconnectDevice(options: {
  readonly connection: DeviceConnectionManager
  readonly force: boolean
  /** Watches for questions about this device; null when none is owned. */
  restoreConsent(deviceId: string | null): void
  changed(): void
}): Promise<DeviceWarning | null> {
  const { connection, force, restoreConsent, changed } = options
  /** Meanwhile the person is not offered to connect it themselves, which would be refused. */
  const announced = <T>(attempt: Promise<T>): Promise<T> => {
    changed()
    return attempt
  }
  try {
    const restored = (await connection.resume(force)) ?? (await announced(connection.restore()))
    if (restored !== null) {
      restoreConsent(restored)
      return null
    }
    const device = await announced(connection.connect({ isAutomatic: true }))
    // What agents may do here stays as it was set. Nobody is asked, so nothing is opened.
    restoreConsent(device?.id ?? null)
    return null
  } catch (error) {
    if (error instanceof DeviceWorkStopped) {
      return { message: error.message, connectionRetryable: true, automaticRetry: false }
    }
    return couldNotReconnect(!(error instanceof DeviceRevokedError))
  }
}

/** For the person's own wish: a computer that was removed comes back too. */
export async function connectOrReconnectDevice(connection: DeviceConnectionManager, assertCurrent: () => void) {
  assertCurrent()
  try {
    return await connection.connect()
  } catch (error) {
    if (!(error instanceof DeviceRevokedError)) throw error
  }
  assertCurrent()
  await connection.reset()
  assertCurrent()
  return connection.connect({ allowReconnect: true })
}
