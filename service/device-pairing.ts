import { createHash, createPublicKey, verify } from 'node:crypto'
import { z } from 'zod'
import { type Api, type Call, json, organizationPath, readBody, Refusal, text } from './http.ts'
import { membershipId, organizationOf, type Service, userOf } from './service.ts'
import { createDevice, type Device, newId } from './workspace.ts'

const lifetimeMs = 10 * 60_000

const computer = {
  name: text.min(1).max(255),
  platform: z.enum(['darwin', 'win32', 'linux']),
  architecture: z.enum(['arm64', 'x64']),
  channel: z.enum(['dev', 'alpha', 'release']),
  public_key: text.max(200),
}
type Computer = z.infer<z.ZodObject<typeof computer>>

interface Intent extends Computer {
  readonly payload: string
  readonly token: string
  readonly expiresAt: number
  /** The registration that is connected again. */
  readonly revoked?: Device
}

const nativeIdOf = (publicKey: string) => createHash('sha256').update(Buffer.from(publicKey, 'base64url')).digest('hex')

export function isSignedBy(publicKey: string, payload: string, signature: string): boolean {
  try {
    const key = createPublicKey({ key: Buffer.from(publicKey, 'base64url'), format: 'der', type: 'spki' })
    return verify(null, Buffer.from(payload), key, Buffer.from(signature, 'base64url'))
  } catch {
    return false
  }
}

/** How a computer becomes one of the organization: it proves that it holds the key under which it is registered. */
export function addDevicePairingRoutes(api: Api, service: Service): void {
  const intents = new Map<string, Intent>()

  function issue(c: Call, given: Computer, revoked?: Device): Response {
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    const id = newId('device_pairing_intent')
    const token = newId('pairing')
    const expiresAt = Date.now() + lifetimeMs
    const { name, platform, architecture, channel, public_key } = given
    const payload = JSON.stringify([
      'quillmar-device-pairing',
      revoked ? 2 : 1,
      id,
      organization.id,
      user.id,
      membershipId(user, organization),
      revoked?.environment ?? 'demo',
      channel,
      public_key,
      name,
      platform,
      architecture,
      Math.floor(expiresAt / 1000),
      token,
      ...(revoked ? [revoked.id, revoked.pairing_generation] : []),
    ])
    intents.set(id, { ...given, payload, token, expiresAt, ...(revoked && { revoked }) })
    const expires_at = new Date(expiresAt).toISOString()
    return json({ pairing: { id, payload, token, expires_at }, execution_available: false })
  }

  api.post(`${organizationPath}/devices/pairings`, async (c) => issue(c, await readBody(c, computer)))

  api.post(`${organizationPath}/devices/:device/reconnect`, async (c) => {
    const body = await readBody(c, computer)
    const device = organizationOf(service, c).devices.find(({ id }) => id === c.req.param('device'))
    if (!device || device.native_device_id !== nativeIdOf(body.public_key)) {
      throw new Refusal(404, 'The computer does not exist.')
    }
    if (!device.revoked_at) throw new Refusal(409, 'This computer is connected already.')
    return issue(c, body, device)
  })

  api.post(`${organizationPath}/devices/pairings/:intent/complete`, async (c) => {
    const { token, signature } = await readBody(c, { token: text, signature: text })
    const id = c.req.param('intent')
    const intent = intents.get(id)
    if (!intent || intent.token !== token || intent.expiresAt <= Date.now()) {
      throw new Refusal(404, 'This pairing has expired.')
    }
    if (!isSignedBy(intent.public_key, intent.payload, signature)) throw new Refusal(403, 'The signature is wrong.')
    intents.delete(id)
    const { revoked } = intent
    const { name, platform, architecture, channel, public_key } = intent
    const native_device_id = nativeIdOf(public_key)
    const device =
      revoked ??
      createDevice({ id: newId('device_registration'), name, platform, architecture, channel, native_device_id })
    if (revoked) {
      Object.assign(revoked, {
        revoked_at: null,
        pairing_generation: revoked.pairing_generation + 1,
        connection_status: 'registered',
      })
    } else organizationOf(service, c).devices.push(device)
    service.workspace.deviceKeys.set(device.id, public_key)
    return json({ device, execution_available: false })
  })
}
