import { randomBytes } from 'node:crypto'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { isSameBinding } from '#machine/device/binding.ts'
import { askPatiently, stopDeviceService } from '#machine/device/control-client.ts'
import type { ControlMethod } from '#machine/device/control-protocol.ts'
import { activeRemoval, assertNotRemoved } from '#machine/device/maintenance.ts'
import type { LocalComputerStatus } from '#shared/device-status.ts'
import { installService } from '../connection/install-service.ts'
import type { ConnectionOptions } from '../connection/types.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { openDeviceOwnerStore } from '../records/owner-store.ts'
import { isCurrentDeviceService } from '../service/current-service.ts'
import { openOwnerLease, releaseService } from '../service/owner-lease.ts'
import { ensureDeviceService } from '../service/start-service.ts'

/** The device service as it is kept running without a window. */
export interface BackgroundConnection {
  computerStatus(): Promise<LocalComputerStatus | null>
  stopComputer(): Promise<LocalComputerStatus | null>
  /** Also ends the service when nobody else wants it. */
  close(): Promise<void>
  /** Ends the service, whoever wants it. */
  stopAll(): Promise<void>
}

interface BackgroundOptions extends Pick<
  ConnectionOptions,
  'profile' | 'runtime' | 'protection' | 'executable' | 'findProxy' | 'computerFactory'
> {
  readonly signal: AbortSignal
  lost(): void
}

/** Null when the person does not want it. It waits for as long as the keyring asks for its password. */
export async function openBackgroundConnection(options: BackgroundOptions): Promise<BackgroundConnection | null> {
  const { profile, protection, executable, findProxy, computerFactory, signal, lost } = options
  signal.throwIfAborted()
  if (activeRemoval(profile)) return null
  const stored = await openDeviceOwnerStore(profile, protection).load('background', signal)
  if (!stored) return null
  const { target, binding } = stored.record
  const token = await openControlSecretStore(profile, protection, signal).loadExisting()
  if (token === null) throw new Error('Open Quillmar to restore this computer connection')
  const entrypoint = await installService(options)
  signal.throwIfAborted()
  if ((await readBackgroundDigest(profile)) !== stored.digest) {
    throw new Error('Background operation changed during startup')
  }
  const running = await ensureDeviceService({ ...profile, token, executable, entrypoint, findProxy, signal })
  signal.throwIfAborted()
  // It may serve an open application, which knows when it can be replaced.
  if (!isCurrentDeviceService(running)) throw new Error('Open Quillmar to update the computer runtime')
  const lease = await openOwnerLease({
    profile,
    token,
    role: 'background',
    id: randomBytes(32).toString('hex'),
    optIn: stored.digest,
    target,
    binding,
    signal,
    assertCurrent() {
      signal.throwIfAborted()
      assertNotRemoved(profile)
    },
    computerFactory,
    lost,
  })

  async function readComputer(method: ControlMethod): Promise<LocalComputerStatus | null> {
    signal.throwIfAborted()
    const result = await askPatiently(profile, token!, method, signal)
    signal.throwIfAborted()
    if (!result.ok) throw new Error('Computer control status is unavailable')
    const { local } = result.status
    if (!local?.computer) return null
    if (!local.binding || !isSameBinding(local.binding, binding)) {
      throw new Error('Background computer connection changed')
    }
    return local.computer
  }

  return {
    computerStatus: () => readComputer('status'),
    stopComputer: () => readComputer({ kind: 'local.computer', binding, enabled: false }),
    close: () => releaseService(lease),
    async stopAll() {
      await lease.close(false)
      await stopDeviceService(profile, token)
    },
  }
}
