import { randomBytes } from 'node:crypto'
import type { DeviceBinding } from '#machine/device/binding.ts'
import type { SessionCredentials } from '../../session/credentials.ts'
import { createLocalDeviceAccess, type LocalDeviceAccess } from '../access/local-access.ts'
import type { DeviceApi } from '../registry/device-api.ts'
import { openOwnerLease, type OwnerLease } from '../service/owner-lease.ts'
import type { ConnectionOptions, HeldService } from './types.ts'

export type OrganizationCredentials = SessionCredentials & { readonly organizationId: string }

export function organizationSession(credentials: SessionCredentials | null): OrganizationCredentials | null {
  return credentials?.organizationId ? (credentials as OrganizationCredentials) : null
}

export const openLocalAccess = (
  { profile, credentials }: ConnectionOptions,
  session: OrganizationCredentials,
  api: DeviceApi,
  binding: DeviceBinding,
  { token, target }: HeldService,
  signal: AbortSignal,
): LocalDeviceAccess => createLocalDeviceAccess({ binding, session, target, profile, token, api, credentials, signal })

/** Takes the service for this window. */
export const openForegroundLease = (
  { profile, computerFactory }: ConnectionOptions,
  binding: DeviceBinding,
  { token, target }: HeldService,
  signal: AbortSignal,
  assertCurrent: () => void,
  lost: () => void,
): Promise<OwnerLease> =>
  openOwnerLease({
    profile,
    token,
    role: 'foreground',
    id: randomBytes(32).toString('hex'),
    target,
    binding,
    signal,
    assertCurrent,
    computerFactory,
    lost,
  })
