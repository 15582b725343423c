import { type DeviceBinding, isSameBinding } from '#machine/device/binding.ts'
import { askPatiently, sendControlRequest } from '#machine/device/control-client.ts'
import type {
  ApprovalDecision,
  ControlMethod,
  ControlResult,
  LocalApprovalRequest,
} from '#machine/device/control-protocol.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { journalFile } from '#machine/device/journal.ts'
import { assertNotRemoved } from '#machine/device/maintenance.ts'
import type { LocalAccessMode } from '#machine/device/local-permissions.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import type { DeviceConnectionTarget } from '#machine/device/target.ts'
import { isObject } from '#shared/checks.ts'
import type { SignIn } from '../../service/credentials.ts'
import type { DeviceApi } from '../registry/device-api.ts'
import { removePermissions } from '../removal/remove-profile.ts'
import { loadTrustedAgentChoices, type TrustedAgentChoice } from './trusted-agents.ts'

/** The setup was refused, and what was saved before still holds. */
export class LocalSetupRefused extends Error {
  override readonly name = 'LocalSetupRefused'
}

export interface LocalSetup {
  readonly roots: readonly string[]
  readonly trustedAgents: readonly TrustedAgentChoice[]
  readonly access: LocalAccessMode
}

type LocalEvent = 'enabled' | 'disabled' | 'background_enabled' | 'background_disabled'

/** What the signed-in person has set for agents on this computer. It ends with their sign-in, and with the pairing. */
export interface LocalDeviceAccess {
  readonly deviceId: string
  readonly signal: AbortSignal
  assertCurrent(): void
  trustChoices(signal?: AbortSignal): Promise<readonly TrustedAgentChoice[]>
  /** The saved link of a Codex conversation, which only the host of the Local agents reads. */
  codexRelay(threadId: string, sourceId: string): Promise<{ binding: DeviceBinding; saved: unknown } | null>
  computer(enabled: boolean): Promise<LocalDeviceStatus | null>
  /** Whoever acts on it waits for a slow service; whoever asks again and again does not. */
  status(options?: { readonly isPatient: boolean }): Promise<LocalDeviceStatus | null>
  previewConfiguration(setup: Pick<LocalSetup, 'roots' | 'trustedAgents'>): Promise<void>
  configure(setup: LocalSetup): Promise<void>
  next(): Promise<LocalApprovalRequest | null>
  decide(id: string, decision: ApprovalDecision): Promise<void>
  /** For a service that does not listen any more: it ends, and nothing is allowed when it starts again. */
  forbidAll(): Promise<void>
  /** Takes back a setup that was never finished, also after a sign-out. */
  cancelSetup(access: LocalAccessMode): Promise<void>
  track(event: LocalEvent): Promise<void>
  /** False while the service is not ready to say yes. */
  approveSurface(signal?: AbortSignal): Promise<boolean>
}

interface LocalAccessOptions {
  readonly binding: DeviceBinding
  /** Its organization is that of the binding. */
  readonly session: SignIn
  readonly target: DeviceConnectionTarget
  readonly profile: DeviceProfile
  readonly token: string
  readonly api: DeviceApi
  readonly signal: AbortSignal
}

const eventLimitMs = 2_000

const isSameChoice = (first: TrustedAgentChoice, second: TrustedAgentChoice): boolean =>
  (['principalId', 'agentId', 'grantId', 'revision', 'agentName', 'principalName'] as const).every(
    (member) => first[member] === second[member],
  )

export function createLocalDeviceAccess(options: LocalAccessOptions): LocalDeviceAccess {
  const { binding, session, target, profile, token, api, signal } = options
  const { deviceId } = binding
  const params = { id: deviceId }

  function assertCurrent(): void {
    signal.throwIfAborted()
    assertNotRemoved(profile)
    if (session.signal.aborted) throw new Error('Your sign-in changed. Reconnect this computer.')
  }

  async function call(
    method: ControlMethod,
    ask = sendControlRequest,
  ): Promise<Extract<ControlResult, { readonly ok: true }>> {
    assertCurrent()
    const result = await ask(profile, token, method)
    assertCurrent()
    if (!result.ok) {
      const isSetup = typeof method === 'object' && ['local.configure', 'local.preview'].includes(method.kind)
      throw isSetup
        ? new LocalSetupRefused('Local configuration was refused')
        : new Error('Could not confirm local permissions')
    }
    const local = result.status.local?.binding
    if (local && !isSameBinding(local, binding)) throw new Error('This computer registration changed')
    return result
  }

  /** The service's own grants decide, not what the person was shown a while ago. */
  async function confirmTrusted(chosen: readonly TrustedAgentChoice[]): Promise<void> {
    if (chosen.length === 0) return
    const ids = chosen.map(({ grantId }) => grantId)
    const now = await loadTrustedAgentChoices(api, deviceId, signal, ids).catch((cause: unknown) => {
      throw new LocalSetupRefused('Could not refresh agent permissions. Your saved setup is unchanged. Try again.', {
        cause,
      })
    })
    if (!chosen.every((choice) => now.some((other) => isSameChoice(choice, other)))) {
      throw new LocalSetupRefused('Agent permissions changed. Review local setup again.')
    }
  }

  async function setUp(
    kind: 'local.preview' | 'local.configure',
    { roots, trustedAgents, access }: LocalSetup,
  ): Promise<void> {
    await confirmTrusted(trustedAgents)
    const agents = trustedAgents.map(({ principalId, agentId, grantId, revision }) => ({
      principalId,
      agentId,
      grantId,
      revision,
    }))
    // Whoever takes everything back wants it now, and what an agent runs may be what makes the service slow.
    const ask = roots.length > 0 ? askPatiently : sendControlRequest
    await call({ kind, binding, roots, access, ...(agents.length > 0 && { trustedAgents: agents }) }, ask)
  }

  return {
    deviceId,
    signal,
    assertCurrent,
    trustChoices: (limit) => loadTrustedAgentChoices(api, deviceId, limit ? AbortSignal.any([signal, limit]) : signal),
    async codexRelay(threadId, sourceId) {
      const { codexRelay } = await call({ kind: 'local.codex-relay', binding, threadId, sourceId })
      return codexRelay === undefined || codexRelay === null ? null : { binding, saved: codexRelay }
    },
    async computer(enabled) {
      const { status } = await call({ kind: 'local.computer', binding, enabled }, askPatiently)
      return status.local ?? null
    },
    async status({ isPatient } = { isPatient: false }) {
      const { status } = await call('status', isPatient ? askPatiently : sendControlRequest)
      return status.local ?? null
    },
    previewConfiguration: (setup) => setUp('local.preview', { ...setup, access: 'projects' }),
    configure: (setup) => setUp('local.configure', setup),
    next: async () => (await call({ kind: 'local.next' })).pending ?? null,
    async decide(id, decision) {
      await call({ kind: 'local.decide', id, decision })
    },
    async forbidAll() {
      assertCurrent()
      await removePermissions(profile)
      await endLockHolder(journalFile(profile))
    },
    async cancelSetup(access) {
      assertNotRemoved(profile)
      const { ok } = await askPatiently(profile, token, { kind: 'local.configure', binding, roots: [], access })
      if (!ok) throw new Error('Could not remove unfinished local permissions')
    },
    async track(event) {
      assertCurrent()
      const { data } = await api.request({
        method: 'POST',
        path: '/{id}/local_events',
        params,
        body: { event: event.startsWith('background_') ? `device_${event}` : `device_local_${event}` },
        signal: AbortSignal.any([signal, AbortSignal.timeout(eventLimitMs)]),
      })
      if (data?.recorded !== true) throw new Error('Could not record local device event')
    },
    async approveSurface(limit) {
      assertCurrent()
      const { connection } = target
      const transport = 'https-control-v1'
      const isDirect = connection.version === 2
      const { data, status } = await api.request({
        method: 'POST',
        path: '/{id}/process_surface',
        params,
        body: isDirect ? { transport } : {},
        signal: limit ? AbortSignal.any([signal, limit]) : signal,
      })
      assertCurrent()
      if (status === 409 || status === 503) return false
      const surface = isObject(data?.surface) ? data.surface : {}
      const hasNoCommands = Array.isArray(surface.commands) && surface.commands.length === 0
      const isConfirmed =
        data?.local_approval_required === true &&
        surface.version === connection.version &&
        (!isDirect || (surface.transport === transport && hasNoCommands)) &&
        surface.device_id === deviceId &&
        surface.native_device_id === binding.nativeDeviceId &&
        surface.pairing_generation === binding.pairingGeneration
      if (!isConfirmed) throw new Error('Could not authorize this computer for local tasks')
      return true
    },
  }
}
