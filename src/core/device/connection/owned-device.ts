import { createLocalDeviceAccess, type LocalDeviceAccess } from '../access/local-access.ts'
import type { DeviceOwnerRecord } from '../records/owner-store.ts'
import { createDeviceApi } from '../registry/device-api.ts'
import type { DeviceRecord } from '../registry/device-record.ts'
import type { ConnectionOptions, Currency, OrganizationCredentials, RunningService } from './types.ts'
import { openWindowLease, type WindowLease } from './window-lease.ts'

/** This computer as a device of the signed-in organization. Each connect and each restore makes a new one. */
export interface OwnedDevice {
  /** As the organization lists it. */
  readonly registration: DeviceRecord
  readonly record: DeviceOwnerRecord
  readonly service: RunningService
  readonly access: LocalDeviceAccess
  readonly lease: WindowLease
  /** Access and lease end with it. */
  readonly lifetime: AbortController
}

/** On the way to a device, for one sign-in. The device takes over the lifetime. */
export interface Attempt extends Currency {
  readonly session: OrganizationCredentials
  readonly lifetime: AbortController
}

/** Takes the running service for this window. */
export async function takeDevice(
  options: ConnectionOptions,
  { session, lifetime, signal }: Attempt,
  parts: Pick<OwnedDevice, 'registration' | 'record' | 'service'>,
): Promise<OwnedDevice> {
  const { profile, client } = options
  const { record, service } = parts
  const access = createLocalDeviceAccess({
    binding: record.binding,
    target: record.target,
    session,
    profile,
    token: service.token,
    api: createDeviceApi(client, session),
    signal,
  })
  return { ...parts, access, lease: await openWindowLease(options, record, service, access), lifetime }
}
