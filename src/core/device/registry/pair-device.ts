import type { NativeIdentity } from '#machine/device/host-identity.ts'
import type { Channel } from '#shared/channel-identity.ts'
import { hasAtMostBytes, isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { type DeviceApi, isRegistryAnswer } from './device-api.ts'
import { type DeviceRecord, isDeviceRecord } from './device-record.ts'

/** The person removed this computer, and only they may bring it back. */
export class DeviceRevokedError extends Error {
  override readonly name = 'DeviceRevokedError'

  constructor() {
    super('This computer registration was revoked')
  }
}

export interface ComputerMetadata {
  readonly name: string
  readonly platform: string
  readonly architecture: string
  readonly channel: Channel
}

export interface PairingOptions {
  readonly api: DeviceApi
  readonly userId: string
  readonly metadata: ComputerMetadata
  readonly allowReconnect: boolean
  readonly signal: AbortSignal
  assertCurrent(): void
  /** False when the person declines. */
  confirm(): Promise<boolean>
  identity(): Promise<NativeIdentity>
  findRegistration(nativeDeviceId: string): Promise<DeviceRecord | null>
  now(): number
}

interface Challenge {
  readonly id: string
  readonly token: string
  readonly payload: string
  readonly environment: string
  readonly expiresAt: number
}

const isEnvironment = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9._-]{0,63}$/.test(value)
const startsWith = (value: unknown, start: string): value is string =>
  typeof value === 'string' && value.startsWith(start)

/** What is signed must be about this account and this computer, and nothing else. */
function checkChallenge(
  answer: JsonObject | null,
  { api, userId, now }: PairingOptions,
  { public_key: publicKey, name, platform, architecture, channel }: ComputerMetadata & { readonly public_key: string },
  revoked: DeviceRecord | null,
): Challenge {
  const pairing = isRegistryAnswer(answer) && isObject(answer.pairing) ? answer.pairing : {}
  const { id, payload, token, expires_at: expiry } = pairing
  const challenge = typeof payload === 'string' && hasAtMostBytes(payload, 8192) ? parseJson(payload) : null
  if (!Array.isArray(challenge)) throw new Error('Invalid device enrollment challenge')
  const expiresAt = typeof expiry === 'string' ? Date.parse(expiry) : NaN
  const [, , , , , membership, environment] = challenge as readonly unknown[]
  const expected = [
    'quillmar-device-pairing',
    revoked ? 2 : 1,
    id,
    api.organizationId,
    userId,
    membership,
    environment,
    channel,
    publicKey,
    name,
    platform,
    architecture,
    Math.floor(expiresAt / 1000),
    token,
    ...(revoked ? [revoked.id, revoked.pairing_generation] : []),
  ]
  const isOurs =
    startsWith(id, 'device_pairing_intent_') &&
    typeof token === 'string' &&
    token !== '' &&
    expiresAt > now() &&
    startsWith(membership, 'organization_membership_') &&
    isEnvironment(environment) &&
    challenge.length === expected.length &&
    expected.every((value, place) => value === challenge[place])
  if (!isOurs) throw new Error('Device enrollment challenge does not match this account and computer')
  return { id, token, payload: payload as string, environment, expiresAt }
}

/** Gives this computer's registration, made when there is none. Null when the person declined. */
export async function pairDevice(options: PairingOptions): Promise<DeviceRecord | null> {
  const { api, metadata, signal, now } = options
  const current = async <T>(step: Promise<T>): Promise<T> => {
    const result = await step
    signal.throwIfAborted()
    options.assertCurrent()
    return result
  }
  signal.throwIfAborted()
  options.assertCurrent()
  if (!(await current(options.confirm()))) return null
  const identity = await current(options.identity())
  const found = await current(options.findRegistration(identity.deviceId))
  if (found && (found.native_device_id !== identity.deviceId || found.channel !== metadata.channel)) {
    throw new Error('This computer registration cannot be reused')
  }
  if (found?.revoked_at === null) return found
  if (found && !options.allowReconnect) throw new DeviceRevokedError()

  const body = { ...metadata, name: found?.name ?? metadata.name, public_key: identity.publicKey }
  const asked = await current(
    api.request(
      found
        ? { method: 'POST', path: '/{id}/reconnect', params: { id: found.id }, body, signal }
        : { method: 'POST', path: '/pairings', body, signal },
    ),
  )
  if (!asked.data) {
    throw new Error(
      found
        ? 'This computer could not begin reconnecting. Refresh Devices and try again.'
        : 'Computer pairing is unavailable for this account',
    )
  }
  const challenge = checkChallenge(asked.data, options, body, found)
  const signature = await current(Promise.resolve(identity.signPayload(challenge.payload)))
  if (challenge.expiresAt <= now()) throw new Error('Device enrollment challenge expired')
  const completed = await current(
    api.request({
      method: 'POST',
      path: '/pairings/{intent}/complete',
      params: { intent: challenge.id },
      body: { token: challenge.token, signature },
      signal,
    }),
  )
  if (!completed.data) throw new Error('Computer pairing could not be completed')
  const { device } = completed.data
  const isExpected =
    isRegistryAnswer(completed.data) &&
    isDeviceRecord(device) &&
    device.native_device_id === identity.deviceId &&
    device.environment === challenge.environment &&
    device.channel === metadata.channel &&
    device.platform === metadata.platform &&
    device.architecture === metadata.architecture &&
    device.revoked_at === null &&
    (found
      ? device.id === found.id && device.pairing_generation === found.pairing_generation + 1
      : device.name === body.name)
  if (!isExpected) throw new Error('Device enrollment result does not match this computer')
  return device
}
