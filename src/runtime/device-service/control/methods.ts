import { isObject, isOneOf, type JsonObject } from '#shared/checks.ts'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import { validateDeviceBinding } from '#machine/device/binding.ts'
import { validateComputerObservation } from '#machine/device/computer-observation.ts'
import {
  approvalDecisions,
  type ControlMethod,
  type ControlResult,
  type LocalComputerObservation,
  type OwnerRole,
} from '#machine/device/control-protocol.ts'
import { accessModes } from '#machine/device/local-permissions.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateSavedTarget } from '#machine/device/target.ts'
import { isDigest } from '#machine/digest.ts'
import type { DeviceService } from '../service.ts'
import type { Answer } from './server.ts'

/** "owner.release" may end the service, as the words without a kind do. */
type MethodKind = Exclude<Extract<ControlMethod, { readonly kind: string }>['kind'], 'owner.release'>
type Method = (request: JsonObject) => Promise<Partial<Extract<ControlResult, { ok: true }>> | void>

const roles = ['foreground', 'background'] as const
const refusal = { result: { ok: false } } as const satisfies Answer

interface OwnerRequest {
  readonly role: OwnerRole
  readonly id: string
  readonly target: DeviceConnectionTarget
  readonly computer: LocalComputerObservation | undefined
}

function readOwner({ role, id, target, computer }: JsonObject): OwnerRequest {
  if (!isOneOf(roles, role) || !isDigest(id)) throw new Error('Invalid owner')
  validateSavedTarget(target)
  if (computer !== undefined) validateComputerObservation(computer)
  return { role, id, target: normalizeConnectionTarget(target), computer }
}

function readSetup({ binding, roots, access, trustedAgents = [] }: JsonObject) {
  validateDeviceBinding(binding)
  if (!isOneOf(accessModes, access)) throw new Error('Invalid local access mode')
  // The store checks the lists, which only it can judge.
  return { binding, access, folders: roots as string[], trustedAgents: trustedAgents as [] }
}

/** What the application may ask of the service. Whatever throws is refused. */
export function createControlMethods(service: DeviceService): (method: unknown) => Promise<Answer> {
  const { owners, permissions, authorities, approvals } = service

  async function checkOwner(request: JsonObject): Promise<OwnerRequest> {
    const owner = readOwner(request)
    if (owner.role === 'background' && request.optIn !== (await readBackgroundDigest(service.profile))) {
      throw new Error('The person has not agreed to this')
    }
    await service.adopt(owner.target)
    return owner
  }

  const methods: Readonly<Record<MethodKind, Method>> = {
    async connect({ intent }) {
      await service.connect(intent)
    },
    async 'owner.attach'(request) {
      const { role, id, computer } = await checkOwner(request)
      owners.attach(role, id, computer)
      // Whoever has installed a tool, or signed in there, is told to reconnect.
      if (role === 'foreground') service.checkTools()
    },
    async 'owner.renew'(request) {
      const { role, id, computer } = await checkOwner(request)
      if (!owners.renew(role, id, computer)) throw new Error('Another owner has taken its place')
    },
    async 'local.preview'(request) {
      const setup = readSetup(request)
      service.assertConnectedAs(setup.binding)
      await permissions.preview(setup)
    },
    async 'local.configure'(request) {
      const setup = readSetup(request)
      service.assertConnectedAs(setup.binding)
      await permissions.configure(setup)
    },
    async 'local.computer'({ binding, enabled }) {
      validateDeviceBinding(binding)
      await authorities.setComputerEnabled(binding, enabled)
    },
    async 'local.codex-relay'({ binding, threadId, sourceId }) {
      validateDeviceBinding(binding)
      service.assertConnectedAs(binding)
      const codexRelay = service.threads.linkOf(binding, threadId, sourceId)
      return codexRelay ? { codexRelay } : undefined
    },
    async 'local.next'() {
      const pending = approvals.pending()
      return pending && { pending }
    },
    async 'local.decide'({ id, decision }) {
      if (!isOneOf(approvalDecisions, decision)) throw new Error('Invalid decision')
      await approvals.decide(id, decision)
    },
  }

  const succeed = (more: object = {}): ControlResult => ({ ok: true, status: service.status(), ...more })

  async function carryOut(method: unknown): Promise<Answer> {
    if (method === 'status') return { result: succeed() }
    if (method === 'pause' || method === 'stop') {
      await service.leave({ forgetTarget: method === 'stop' })
      return { result: succeed(), after: service.end }
    }
    if (!isObject(method) || typeof method.kind !== 'string') return refusal
    if (method.kind === 'owner.release') {
      const { role, id } = readOwner(method)
      const isLast = owners.release(role, id) && owners.isEmpty
      if (isLast) await service.leave({ forgetTarget: false })
      return { result: succeed(), ...(isLast && { after: service.end }) }
    }
    if (!Object.hasOwn(methods, method.kind)) return refusal
    return { result: succeed((await methods[method.kind as MethodKind](method)) ?? {}) }
  }

  return (method) => carryOut(method).catch(() => refusal)
}
