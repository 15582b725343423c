import { channels } from '#shared/channel-identity.ts'
import { hasAtMostBytes, hasOnlyMembers, isObject, isOneOf, isSafeCount, type JsonObject } from '#shared/checks.ts'
import type { DeviceBinding } from '#shared/device-status.ts'
import { digestOf, isDigest } from '../digest.ts'

export type { DeviceBinding } from '#shared/device-status.ts'

const bindingMembers = [
  'organizationId',
  'deviceId',
  'nativeDeviceId',
  'pairingGeneration',
  'environment',
  'channel',
] as const

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value)
export const isOrganizationId = (value: unknown) => matches(value, /^org_[\w-]{1,160}$/)
export const isDeviceId = (value: unknown) => matches(value, /^device_registration_[\w-]{1,160}$/)
export const isUserId = (value: unknown) => matches(value, /^usr_[\w-]{1,160}$/)
export const isGeneration = (value: unknown): value is number => isSafeCount(value) && value >= 1

/** Not empty, and measured in UTF-8. */
export const isBoundedText = (value: unknown, maxBytes: number): value is string =>
  typeof value === 'string' && value !== '' && hasAtMostBytes(value, maxBytes)

export const hasExactly = (value: JsonObject, members: readonly string[]): boolean =>
  hasOnlyMembers(value, members) && members.every((member) => Object.hasOwn(value, member))

export function validateDeviceBinding(value: unknown): asserts value is DeviceBinding {
  const isValid =
    isObject(value) &&
    hasExactly(value, bindingMembers) &&
    isOrganizationId(value.organizationId) &&
    isDeviceId(value.deviceId) &&
    isDigest(value.nativeDeviceId) &&
    isGeneration(value.pairingGeneration) &&
    isBoundedText(value.environment, 200) &&
    isOneOf(channels, value.channel)
  if (!isValid) throw new Error('Invalid device invocation binding')
}

export const isSameBinding = (first: DeviceBinding, second: DeviceBinding): boolean =>
  bindingMembers.every((member) => first[member] === second[member])

/** One command as the cloud sends it. */
export interface NativeInvocation {
  readonly id: string
  /** The native id of this computer. */
  readonly nodeId: string
  readonly command: string
  readonly paramsJSON?: string | null | undefined
  readonly idempotencyKey?: string | null | undefined
  readonly sessionKey?: string | null | undefined
}

const largeCommands = ['worker.launch.v1', 'worker.workspace.exec.v1']

const isOptionalText = (value: unknown, maxBytes: number) =>
  value === undefined || value === null || isBoundedText(value, maxBytes)

function isParameters(value: unknown, command: unknown): boolean {
  const maxBytes = largeCommands.includes(String(command)) ? 25 * 1024 * 1024 : 64 * 1024
  return value === undefined || value === null || (typeof value === 'string' && hasAtMostBytes(value, maxBytes))
}

/** Stands for exactly this command, so that no yes for one can be used for another. */
export function invocationHash(invocation: NativeInvocation): string {
  const { id, nodeId, command, paramsJSON, idempotencyKey, sessionKey } = invocation
  const isValid =
    isBoundedText(id, 200) &&
    isDigest(nodeId) &&
    isBoundedText(command, 200) &&
    isParameters(paramsJSON, command) &&
    isOptionalText(idempotencyKey, 200) &&
    isOptionalText(sessionKey, 519)
  if (!isValid) throw new Error('Invalid native invocation')
  return digestOf(
    JSON.stringify([1, id, nodeId, command, paramsJSON ?? null, idempotencyKey ?? null, sessionKey ?? null]),
  )
}

export type ControlPurpose = 'runtime-installation' | 'workspace-preparation' | 'cleanup' | 'runtime-observation'

const purposes: Readonly<Record<string, ControlPurpose>> = {
  'worker.bundle.install.v1': 'runtime-installation',
  'worker.workspace.prepare.v1': 'workspace-preparation',
  'worker.workspace.validate.v1': 'workspace-preparation',
  'worker.cancel.v1': 'cleanup',
  'worker.environment.stop.v1': 'cleanup',
  'worker.workspace.drain.v1': 'cleanup',
  'worker.processes.v1': 'runtime-observation',
}

export const controlPurpose = (command: string): ControlPurpose | undefined =>
  Object.hasOwn(purposes, command) ? purposes[command] : undefined
