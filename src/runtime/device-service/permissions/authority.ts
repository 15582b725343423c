import { realpathSync, statSync } from 'node:fs'
import { type DeviceBinding, isSameBinding, validateDeviceBinding } from '#machine/device/binding.ts'
import { identityOf, isSameRoot, type LocalPermissions, type LocalRoot } from '#machine/device/local-permissions.ts'
import type { Lifetime, PermissionState } from './store.ts'

/** Lets a command work, until its signal fires or its check throws. The check comes before each step. */
export interface Authority {
  readonly signal: AbortSignal
  assertCurrent(): void
}

export interface FolderAuthority extends Authority {
  readonly root: LocalRoot
}

export type MachineAccessReason = 'changing' | 'off' | 'pairing_changed' | 'folder_changed' | 'folder_missing'

export class MachineAccessUnavailable extends Error {
  override readonly name = 'MachineAccessUnavailable'
  readonly reason: MachineAccessReason

  constructor(reason: MachineAccessReason) {
    super('Paired machine access is unavailable')
    this.reason = reason
  }
}

/** The folder at a path now, or null when that is no folder or only a way to one. */
export function folderAt(path: string): LocalRoot | null {
  const found = statSync(path, { bigint: true })
  return found.isDirectory() && realpathSync(path) === path ? { path, ...identityOf(found) } : null
}

export function assertSameFolder(root: LocalRoot, failure: string): void {
  let now: LocalRoot | null = null
  try {
    now = folderAt(root.path)
  } catch {
    // Gone, or out of reach: no longer the same either way.
  }
  if (!now || !isSameRoot(root, now)) throw new Error(failure)
}

/** Hands out what the person's setup allows beyond single projects. */
export interface MachineAuthorities {
  machineAuthority(binding: DeviceBinding): Promise<FolderAuthority>
  computerAuthority(binding: DeviceBinding): Promise<FolderAuthority>
  computerEnabled(binding: DeviceBinding): Promise<boolean>
  workerCleanupAuthority(binding: DeviceBinding): Authority
  setComputerEnabled(binding: DeviceBinding, enabled: unknown): Promise<void>
}

export function createMachineAuthorities(state: PermissionState): MachineAuthorities {
  /** A check that has run once already. */
  function authority<T extends object>(
    lifetime: Lifetime,
    more: T,
    check: () => void,
    signal = state.signalOf(lifetime),
  ): T & Authority {
    const assertCurrent = () => {
      signal.throwIfAborted()
      check()
    }
    assertCurrent()
    return { ...more, signal, assertCurrent }
  }

  /** The folder that stands for the machine may have been made anew, as a restored home folder is. */
  async function adoptFolder(record: LocalPermissions, root: LocalRoot): Promise<void> {
    try {
      await state.replace({ ...record, roots: [root, ...record.roots.slice(1)] })
    } catch {
      throw new MachineAccessUnavailable('folder_changed')
    }
    state.renew('root', 'computer')
  }

  async function checkMachine(binding: DeviceBinding): Promise<LocalRoot> {
    validateDeviceBinding(binding)
    if (state.isConfiguring) throw new MachineAccessUnavailable('changing')
    const record = state.current()
    const stored = record?.roots[0]
    if (!record || record.access !== 'machine' || !stored) throw new MachineAccessUnavailable('off')
    if (!isSameBinding(record.binding, binding)) throw new MachineAccessUnavailable('pairing_changed')
    let found: LocalRoot | null
    try {
      found = folderAt(stored.path)
    } catch {
      throw new MachineAccessUnavailable('folder_missing')
    }
    if (!found) throw new MachineAccessUnavailable('folder_changed')
    if (!isSameRoot(stored, found)) await adoptFolder(record, found)
    return found
  }

  async function machineAuthority(binding: DeviceBinding): Promise<FolderAuthority> {
    state.assertOpen()
    const root = Object.freeze(await checkMachine(binding))
    return authority('root', { root }, () => assertSameFolder(root, 'Paired machine directory changed'))
  }

  async function computerAuthority(binding: DeviceBinding): Promise<FolderAuthority> {
    const machine = await machineAuthority(binding)
    if (state.current()?.computerEnabled === false) throw new Error('Computer control is paused on this computer')
    return authority('computer', { root: machine.root }, machine.assertCurrent)
  }

  return {
    machineAuthority,
    computerAuthority,
    computerEnabled: (binding) =>
      computerAuthority(binding).then(
        () => true,
        () => false,
      ),
    workerCleanupAuthority(binding) {
      state.assertOpen()
      validateDeviceBinding(binding)
      if (state.isConfiguring) throw new Error('Local permissions are changing')
      // The folder does not count here, so that what runs can be cleaned up after it has changed.
      return authority('workerCleanup', {}, () => {
        const record = state.current()
        if (record?.access !== 'machine' || !isSameBinding(record.binding, binding)) {
          throw new Error('Paired worker cleanup is unavailable')
        }
      })
    },
    async setComputerEnabled(binding, enabled) {
      const machine = await machineAuthority(binding)
      machine.assertCurrent()
      if (typeof enabled !== 'boolean') throw new Error('Invalid computer control setting')
      const record = state.current()!
      const isPaused = record.computerEnabled === false || state.signalOf('computer').aborted
      if (enabled && !isPaused) return
      // A pause holds at once, whatever becomes of the file.
      if (!enabled) state.pauseComputer({ ...record, computerEnabled: false })
      await state.replace({ ...record, computerEnabled: enabled })
      if (enabled) state.renew('computer')
    },
  }
}
