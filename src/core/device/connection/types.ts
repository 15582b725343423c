import type { DeviceProfile } from '#machine/device/profile.ts'
import type { DeviceConnectionTarget } from '#machine/device/target.ts'
import type { ShippedRuntime } from '../../runtime-archive/pin.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import type { ReadCredentials } from '../../session/credentials.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import type { LocalDeviceAccess } from '../access/local-access.ts'
import type { DeviceOwnerRecord } from '../records/owner-store.ts'
import type { ComputerFactory, OwnerLease } from '../service/owner-lease.ts'

export interface ConnectionOptions {
  readonly profile: DeviceProfile
  readonly runtime: ShippedRuntime | null
  readonly client: ServiceClient
  readonly credentials: ReadCredentials
  /** Of this computer, for people who see it among others. */
  readonly name: string
  readonly protection: ProtectedStorage
  /** What runs a script of ours. */
  readonly executable: string
  readonly computerFactory?: ComputerFactory | undefined
}

/** A device service that this process has started or joined. */
export interface HeldService {
  readonly token: string
  readonly entrypoint: string
  readonly target: DeviceConnectionTarget
}

/** This computer as a device of the signed-in organization. All of it comes and goes together. */
export interface OwnedDevice {
  readonly record: DeviceOwnerRecord
  readonly local: LocalDeviceAccess
  readonly service: HeldService
  readonly lease: OwnerLease
}

/** A long step asks it before and after each wait; it throws once the step has been overtaken. */
export interface Currency {
  readonly signal: AbortSignal
  assertCurrent(): void
}

export async function current<T>({ signal, assertCurrent }: Currency, step: Promise<T>): Promise<T> {
  const result = await step
  signal.throwIfAborted()
  assertCurrent()
  return result
}
