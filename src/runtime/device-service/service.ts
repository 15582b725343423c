import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pause } from '#shared/clock.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { DeviceBinding } from '#machine/device/binding.ts'
import { type DeviceServiceStatus, localControlVersion } from '#machine/device/control-protocol.ts'
import type { OperationJournal } from '#machine/device/journal.ts'
import { createAdmissions } from './permissions/admission.ts'
import { createMachineAuthorities, type MachineAuthorities } from './permissions/authority.ts'
import { type LocalPermissionsStore, openLocalPermissions } from './permissions/store.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { clearSavedTarget, openNodeConnectionStore } from '#machine/device/target-store.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateFreshTarget } from '#machine/device/target.ts'
import { type Approvals, createApprovals } from './approvals.ts'
import { createScreen } from './commands/screen.ts'
import { type CloudLink, openCloudLink } from './cloud/link.ts'
import { openRelayThreads, type RelayThreads } from './codex/relay-threads.ts'
import { createCodingTools } from './commands/coding-tools.ts'
import { fitsAnswer } from './control/answer-size.ts'
import { isBindingOf, localStatusOf } from './local-status.ts'
import { createOperations } from './operations.ts'
import { createOwners, type Owners } from './owners.ts'
import { createPersonPrograms } from '../local-host/native/person-environment.ts'
import { takeWayOut } from '../way-out.ts'

const endLimitMs = 5_000

export interface DeviceService {
  readonly profile: DeviceProfile
  readonly owners: Owners
  readonly permissions: LocalPermissionsStore
  readonly authorities: MachineAuthorities
  readonly approvals: Approvals
  readonly threads: RelayThreads
  status(): DeviceServiceStatus
  /** Looks anew at what the person has installed, and where they have signed in. */
  checkTools(): void
  /** Takes over a connection that the cloud has just issued. */
  connect(intent: unknown): Promise<void>
  /** Goes on with the target of an owner when none is saved, and throws for another one than the saved. */
  adopt(target: DeviceConnectionTarget): Promise<void>
  /** Throws unless a binding names the registration that is connected. */
  assertConnectedAs(binding: DeviceBinding): void
  /** From now on nobody is taken on, since the end follows. */
  leave(options: { readonly forgetTarget: boolean }): Promise<void>
  end(): void
}

const isSameTarget = (first: DeviceConnectionTarget | null, second: DeviceConnectionTarget) =>
  JSON.stringify(first) === JSON.stringify(second)

async function openOrRenew<T>(open: () => Promise<T>, remove: () => Promise<void>): Promise<T> {
  try {
    return await open()
  } catch {
    await remove()
    return open()
  }
}

/** Everything that the service does, without the way in. It says when it begins to end, and when nothing runs any more. */
export async function createDeviceService(
  profile: DeviceProfile,
  token: string,
  journal: OperationJournal,
  life: { ending(): void; ended(): Promise<void> },
): Promise<DeviceService> {
  const permissionsFile = join(profile.dataDirectory, 'local-permissions.json')
  // What cannot be read connects and allows nothing, and must not keep the person from setting it up anew.
  const targets = await openOrRenew(
    () => openNodeConnectionStore(profile),
    () => clearSavedTarget(profile),
  )
  const permissions = await openOrRenew(
    () => openLocalPermissions(permissionsFile),
    () => rm(permissionsFile),
  )
  const authorities = createMachineAuthorities(permissions.state)
  const approvals = createApprovals((pending) => fitsAnswer({ ok: true, status: status(), pending }))
  const programs = createPersonPrograms()
  const tools = createCodingTools(programs)
  const threads = await openRelayThreads(profile, permissions, programs)
  const admissions = createAdmissions(permissions.state, authorities)
  const owners = createOwners(end)
  const screen = createScreen(() => owners.computer)
  const carryOut = createOperations(journal, admissions, approvals, threads, tools, screen, programs)
  const changeWayOut = takeWayOut(process.env)
  let closed: Promise<unknown> = Promise.resolve()
  let link: CloudLink | null = null
  /** Nothing is saved after it was to be forgotten. */
  const targetChanges = createSerialQueue()
  let isLeaving = false
  let isEnding = false

  function assertStaying(): void {
    if (isLeaving) throw new Error('The device service is ending')
  }

  /** For the person, who is shown them only where agents may use them. */
  function checkTools(): void {
    const { access, enabled } = localStatusOf(permissions.state.current(), targets.load(), [], screen)
    const isWanted = enabled && access === 'machine' && !permissions.state.isConfiguring && !isLeaving
    if (isWanted) tools.check().catch(console.error)
  }

  function closeLink(): void {
    closed = Promise.allSettled([closed, link?.close()])
    link = null
  }

  function openLink(target: DeviceConnectionTarget): void {
    closeLink()
    const { organizationId, connection } = target
    const scope = {
      organizationId,
      deviceId: connection.device_id,
      pairingGeneration: connection.pairing_generation,
    }
    link = openCloudLink(profile, token, target, (...work) => carryOut(scope, ...work), changeWayOut)
    checkTools()
  }

  function status(): DeviceServiceStatus {
    return {
      protocol: 1,
      scope: profile.scope,
      pid: process.pid,
      controllers: owners.controllers,
      localControlVersion,
      ...(link?.state ?? { connection: 'none' }),
      local: localStatusOf(permissions.snapshot(), targets.load(), tools.statuses(), screen),
    }
  }

  async function follow(target: DeviceConnectionTarget): Promise<void> {
    if (target.connection.version !== 2) throw new Error('This service speaks to the cloud over HTTPS only')
    assertStaying()
    const isKnown = isSameTarget(targets.load(), target)
    await targets.save(target)
    assertStaying()
    // What runs for the cloud would end with its connection.
    const goesOn = isKnown && link !== null && link.state.connection !== 'stopped'
    if (!goesOn) openLink(target)
  }

  function end(): void {
    if (isEnding) return
    isEnding = true
    isLeaving = true
    life.ending()
    closeLink()
    void Promise.race([Promise.allSettled([closed, threads.close()]), pause(endLimitMs)]).then(() => {
      permissions.close()
      return life.ended()
    })
  }

  permissions.subscribe(checkTools)
  const saved = targets.load()
  if (saved) openLink(saved)

  return {
    profile,
    owners,
    permissions,
    authorities,
    approvals,
    threads,
    status,
    checkTools,
    async connect(intent) {
      validateFreshTarget(intent, Date.now())
      await targetChanges.run(() => follow(normalizeConnectionTarget(intent)))
    },
    adopt: (target) =>
      targetChanges.run(async () => {
        assertStaying()
        const current = targets.load()
        if (!current) await follow(target)
        else if (!isSameTarget(current, target)) throw new Error('This computer is connected as another one')
      }),
    assertConnectedAs(binding) {
      const target = targets.load()
      if (!target || !isBindingOf(binding, target)) throw new Error('This computer is connected as another one')
    },
    async leave({ forgetTarget }) {
      isLeaving = true
      await targetChanges.idle()
      if (forgetTarget) await targets.clear()
    },
    end,
  }
}
