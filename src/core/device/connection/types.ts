import type { DeviceProfile } from '#machine/device/profile.ts'
import type { ShippedRuntime } from '../../runtime-archive/pin.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import type { ReadCredentials, SignIn } from '../../service/credentials.ts'
import type { FindProxy } from '../../service/proxies.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import type { DeviceOwnerStore } from '../records/owner-store.ts'
import type { ControlDeliveryPreferenceStore } from '../registry/delivery-preference.ts'
import type { ComputerFactory } from '../../mac-computer/owner.ts'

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
  readonly findProxy: FindProxy
  readonly computerFactory?: ComputerFactory | undefined
  /** The device service has gone, or does not want this window any more. */
  lost(): void
}

export type OrganizationCredentials = SignIn & { readonly organizationId: string }

export function organizationSession(credentials: SignIn | null): OrganizationCredentials | null {
  return credentials?.organizationId ? (credentials as OrganizationCredentials) : null
}

/** The device service that this process has started or joined. */
export interface RunningService {
  /** Proves to it who asks. */
  readonly token: string
  /** Its program, with which it is started again. */
  readonly entrypoint: string
}

/** What connecting and restoring have in common. */
export interface ConnectionContext extends ConnectionOptions {
  readonly owners: DeviceOwnerStore
  readonly preference: ControlDeliveryPreferenceStore
  /** For a service that a connect has started in vain; its signal says why. */
  stopUnused(service: RunningService, signal: AbortSignal): Promise<void>
}

/** A long step asks it before and after each wait. */
export interface Currency {
  readonly signal: AbortSignal
  /** Throws once the step has been overtaken, also when the signal tells so. */
  assertCurrent(): void
}

export async function current<T>({ assertCurrent }: Currency, step: Promise<T>): Promise<T> {
  const result = await step
  assertCurrent()
  return result
}
