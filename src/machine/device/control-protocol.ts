import { createHmac, timingSafeEqual } from 'node:crypto'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { DeviceControlState, LocalDeviceStatus } from '#shared/device-status.ts'
import { isDigest } from '../digest.ts'
import type { DeviceBinding } from './binding.ts'
import type { DeviceConnectionTarget } from './target.ts'

/*
 * How the application and the device service talk: one exchange for each connection, in which both prove that they know
 * the profile's token without ever sending it.
 */

export const longestAnswer = 16_384
export const longestRequest = 64 * 1024
export const localControlVersion = 11
export const ownerRenewalMs = 3_000

export type OwnerRole = 'foreground' | 'background'

export interface TrustedAgentChoice {
  readonly principalId: string
  readonly agentId: string
  readonly grantId: string
  readonly revision: number
}

export const computerStates = [
  'starting',
  'ready',
  'permission-required',
  'unavailable',
  'attention',
  'locked',
  'sleeping',
  'session-unavailable',
] as const

/** What an owner sees of the program that controls this computer's screen. */
export interface LocalComputerObservation {
  readonly v: 1
  readonly state: (typeof computerStates)[number]
  readonly accessibility: boolean
  readonly screenRecording: boolean
  /** Only while it is ready. */
  readonly endpoint?: { readonly v: 1; readonly socketPath: string; readonly binaryPath: string }
}

interface OwnerMethod<Kind extends string> {
  readonly kind: Kind
  readonly role: OwnerRole
  readonly id: string
  readonly target: DeviceConnectionTarget
  /** Of the background role: the digest of the person's consent. */
  readonly optIn?: string
  readonly computer?: LocalComputerObservation
}

interface SetupMethod<Kind extends string> {
  readonly kind: Kind
  readonly binding: DeviceBinding
  readonly roots: readonly string[]
  readonly access: 'projects' | 'machine'
  readonly trustedAgents?: readonly TrustedAgentChoice[]
}

export const approvalDecisions = ['deny', 'once', 'remember'] as const
export type ApprovalDecision = (typeof approvalDecisions)[number]

/** Members are sent in this order, which the proofs rely on. */
export type ControlMethod =
  | 'status'
  | 'pause'
  | 'stop'
  | { readonly kind: 'connect'; readonly intent: DeviceConnectionTarget }
  | OwnerMethod<'owner.attach'>
  | OwnerMethod<'owner.renew'>
  | OwnerMethod<'owner.release'>
  | SetupMethod<'local.preview'>
  | SetupMethod<'local.configure'>
  | { readonly kind: 'local.computer'; readonly binding: DeviceBinding; readonly enabled: boolean }
  | {
      readonly kind: 'local.codex-relay'
      readonly binding: DeviceBinding
      readonly threadId: string
      readonly sourceId: string
    }
  | { readonly kind: 'local.next' }
  | { readonly kind: 'local.decide'; readonly id: string; readonly decision: ApprovalDecision }

/** A command that waits for the person's yes. */
export interface LocalApprovalRequest {
  readonly id: string
  readonly expiresAt: number
  readonly principalId: string
  readonly principalName: string
  readonly agentId: string
  readonly agentName: string
  readonly root: string
  readonly request: string
}

export interface DeviceServiceStatus {
  readonly protocol: 1
  readonly scope: string
  readonly pid: number
  readonly controllers: { readonly foreground: boolean; readonly background: boolean }
  readonly localControlVersion: number
  readonly connection: string
  readonly control?: DeviceControlState
  readonly local?: LocalDeviceStatus | null
}

export type ControlResult =
  | { readonly ok: false }
  | {
      readonly ok: true
      readonly status: DeviceServiceStatus
      readonly pending?: LocalApprovalRequest
      readonly codexRelay?: unknown
    }

export interface ControlNonces {
  readonly scope: string
  readonly nonce: string
  readonly clientNonce: string
}

export function assertControlToken(token: unknown): asserts token is string {
  if (!isDigest(token)) throw new Error('A private 256-bit control token is required')
}

export function controlProof(
  token: string,
  label: 'hello' | 'request' | 'response',
  { scope, nonce, clientNonce }: ControlNonces,
  extra: unknown,
): string {
  return createHmac('sha256', Buffer.from(token, 'hex'))
    .update(JSON.stringify([1, label, scope, nonce, clientNonce, extra]))
    .digest('hex')
}

export const isProof = (given: unknown, expected: string): boolean =>
  isDigest(given) && timingSafeEqual(Buffer.from(given, 'hex'), Buffer.from(expected, 'hex'))

export const toLine = (message: JsonObject): string => `${JSON.stringify(message)}\n`

/** Gives each line as an object; throws the sentence `invalid` for any other, and `tooLarge` for one that never ends. */
export function createLineReader(limit: number, failures: { readonly invalid: string; readonly tooLarge: string }) {
  let received = Buffer.alloc(0)
  return (chunk: Buffer): JsonObject | null => {
    received = Buffer.concat([received, chunk])
    if (received.length > limit) throw new Error(failures.tooLarge)
    const end = received.indexOf(10)
    if (end < 0) return null
    const message = parseJson(received.toString('utf8', 0, end))
    received = received.subarray(end + 1)
    if (!isObject(message)) throw new Error(failures.invalid)
    return message
  }
}
