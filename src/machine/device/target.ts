import { isObject, type JsonObject } from '#shared/checks.ts'
import { isLoopbackHost } from '#shared/web-address.ts'
import { isDigest } from '../digest.ts'
import { hasExactly, isDeviceId, isGeneration } from './binding.ts'

interface Pairing {
  readonly device_id: string
  readonly native_device_id: string
  readonly pairing_generation: number
}

export interface NodeConnection extends Pairing {
  readonly version: 1
  readonly websocket_url: string
}

export interface ControlConnection extends Pairing {
  readonly version: 2
  readonly transport?: 'https-control-v1'
  readonly api_origin?: string
  readonly native?: NodeConnection
}

/** Which registration of this computer it is, and how its device service reaches the cloud. */
export interface DeviceConnectionTarget {
  readonly organizationId: string
  readonly connection: NodeConnection | ControlConnection
}

const pairingMembers = ['version', 'device_id', 'native_device_id', 'pairing_generation']
const longestAddress = 2048

const isShortText = (value: unknown): value is string => typeof value === 'string' && value.length <= longestAddress

function isCanonicalOrigin(text: unknown): boolean {
  if (!isShortText(text)) return false
  const url = new URL(text)
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname))
  return isSafe && url.origin === text && !url.username && !url.password
}

function checkNodeConnection(organizationId: unknown, connection: JsonObject): void {
  const { version, websocket_url: address } = connection
  if (version !== 1 || !hasExactly(connection, [...pairingMembers, 'websocket_url']) || !isShortText(address)) {
    throw new Error('Invalid saved node connection')
  }
  const url = URL.parse(address)
  const place = [organizationId, 'devices', 'node', ...pairingMembers.slice(1).map((member) => connection[member])]
  const isExpected =
    url?.protocol === 'wss:' &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash &&
    url.pathname === `/_devices/${place.join('/')}`
  if (!isExpected) throw new Error('Invalid saved node endpoint')
}

function checkControlConnection(organizationId: unknown, connection: JsonObject): void {
  const optional = ['transport', 'api_origin', 'native'].filter((member) => Object.hasOwn(connection, member))
  const { transport, api_origin: origin, native } = connection
  const hasTransport = transport === 'https-control-v1' || (transport === undefined && origin !== undefined)
  if (!hasExactly(connection, [...pairingMembers, ...optional]) || !hasTransport) {
    throw new Error('Invalid direct control connection')
  }
  if (origin !== undefined && !isCanonicalOrigin(origin)) throw new Error('Invalid Desktop origin')
  if (native === undefined) return
  if (origin === undefined || !isObject(native) || native.version !== 1) {
    throw new Error('Invalid Desktop native transport')
  }
  validateSavedTarget({ organizationId, connection: native })
  if (pairingMembers.slice(1).some((member) => native[member] !== connection[member])) {
    throw new Error('Desktop native pairing changed')
  }
}

/** Throws unless a target can be one that was kept. */
export function validateSavedTarget(target: unknown): asserts target is DeviceConnectionTarget {
  const connection = isObject(target) ? target.connection : null
  const isShaped =
    isObject(target) &&
    hasExactly(target, ['organizationId', 'connection']) &&
    typeof target.organizationId === 'string' &&
    /^org_[A-Za-z0-9]+$/.test(target.organizationId) &&
    isObject(connection) &&
    isDeviceId(connection.device_id) &&
    isDigest(connection.native_device_id) &&
    isGeneration(connection.pairing_generation)
  if (!isShaped) throw new Error('Invalid saved device connection')
  const check = connection.version === 2 ? checkControlConnection : checkNodeConnection
  check(target.organizationId, connection)
}

const freshNodeMembers = [...pairingMembers, 'websocket_url', 'bootstrap_token', 'expires_at']

function withoutBootstrap(connection: JsonObject, now: number): JsonObject {
  const { bootstrap_token: token, expires_at: expiry, ...saved } = connection
  const isFresh =
    connection.version === 1 &&
    hasExactly(connection, freshNodeMembers) &&
    typeof token === 'string' &&
    token !== '' &&
    token.length <= 8192 &&
    typeof expiry === 'string' &&
    Date.parse(expiry) > now
  if (!isFresh) throw new Error('Invalid node connection')
  return saved
}

/** Throws unless the service may have issued the target just now. */
export function validateFreshTarget(target: unknown, now: number): asserts target is DeviceConnectionTarget {
  const connection = isObject(target) ? target.connection : null
  if (!isObject(target) || !hasExactly(target, ['organizationId', 'connection']) || !isObject(connection)) {
    throw new Error('Invalid device connection')
  }
  const { organizationId } = target
  if (connection.version !== 2) {
    return validateSavedTarget({ organizationId, connection: withoutBootstrap(connection, now) })
  }
  const { native } = connection
  validateSavedTarget({
    organizationId,
    connection: isObject(native) ? { ...connection, native: withoutBootstrap(native, now) } : connection,
  })
}

const pairingOf = ({ device_id, native_device_id, pairing_generation }: Pairing) => ({
  device_id,
  native_device_id,
  pairing_generation,
})

function normalizeConnection(connection: NodeConnection | ControlConnection): NodeConnection | ControlConnection {
  if (connection.version === 1) {
    return { version: 1, ...pairingOf(connection), websocket_url: connection.websocket_url }
  }
  const { api_origin, transport, native } = connection
  if (api_origin === undefined) return { version: 2, transport: 'https-control-v1', ...pairingOf(connection) }
  return {
    version: 2,
    ...pairingOf(connection),
    api_origin,
    ...(transport && { transport }),
    ...(native && { native: normalizeConnection(native) as NodeConnection }),
  }
}

/** The form that is kept and compared: its JSON is the same for the same target. */
export const normalizeConnectionTarget = ({
  organizationId,
  connection,
}: DeviceConnectionTarget): DeviceConnectionTarget => ({
  organizationId,
  connection: normalizeConnection(connection),
})
