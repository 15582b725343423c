import { chmod } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { hasAtMostBytes, isOneOf } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { type DeviceBinding, isSameBinding, validateDeviceBinding } from '#machine/device/binding.ts'
import type { TrustedAgentChoice } from '#machine/device/control-protocol.ts'
import { ensurePrivateFolder, isMissing, prepareReplacement, readPrivateFile } from '#machine/private-files.ts'
import {
  accessModes,
  checkFolders,
  checkTrustedAgents,
  type LocalAccessMode,
  type LocalPermissions,
  mergeRules,
  readLocalPermissions,
  resolveRoots,
} from '#machine/device/local-permissions.ts'

const longestFile = 65_536
const unsafe = 'Unsafe local permission storage'

/** What an authority lasts for: aborted when the person changes the setup that it rests on. */
export type Lifetime = 'root' | 'computer' | 'workerCleanup'

/** What the decisions about incoming commands need of the store. */
export interface PermissionState {
  current(): LocalPermissions | null
  readonly isConfiguring: boolean
  signalOf(lifetime: Lifetime): AbortSignal
  /** Writes a changed copy. `confirm` runs between the writing and the moment from which it holds. */
  replace(record: LocalPermissions, confirm?: () => Promise<void>): Promise<void>
  /** Ends computer control now; its record holds even when the disk refuses to keep it. */
  pauseComputer(record: LocalPermissions): void
  /** Ends what was handed out before. */
  renew(...lifetimes: readonly Lifetime[]): void
  assertOpen(): void
}

interface Setup {
  readonly binding: DeviceBinding
  readonly folders: readonly string[]
  readonly trustedAgents?: readonly TrustedAgentChoice[]
  readonly access: LocalAccessMode
}

export interface LocalPermissionsStore {
  readonly state: PermissionState
  subscribe(listener: () => void): () => void
  snapshot(): LocalPermissions | null
  /** Throws when the setup could not be saved. */
  preview(setup: Setup): Promise<void>
  configure(setup: Setup): Promise<void>
  close(): void
}

async function readFile(path: string): Promise<LocalPermissions | null> {
  try {
    const content = await readPrivateFile(path, { maxBytes: longestFile, unsafe })
    return readLocalPermissions(parseJson(content.toString()))
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/** The one reader and writer of what the person allowed on this computer. */
export async function openLocalPermissions(path: string): Promise<LocalPermissionsStore> {
  if (!isAbsolute(path)) throw new Error('Local permission storage requires an absolute path')
  await ensurePrivateFolder(dirname(path), unsafe)
  await chmod(dirname(path), 0o700)
  let record = await readFile(path)
  /** Whoever finds it moved was overtaken by a later change, and writes nothing. */
  let generation = 0
  let configuring: number | null = null
  let isClosed = false
  const listeners = new Set<() => void>()
  const lifetimes: Record<Lifetime, AbortController> = {
    root: new AbortController(),
    computer: new AbortController(),
    workerCleanup: new AbortController(),
  }

  function notify(): void {
    for (const listener of [...listeners]) {
      try {
        listener()
      } catch (error) {
        console.error(error)
      }
    }
  }

  function renew(...names: readonly Lifetime[]): void {
    for (const name of names) {
      lifetimes[name].abort(new Error('Local permissions changed'))
      lifetimes[name] = new AbortController()
    }
  }

  function assertOpen(): void {
    if (isClosed) throw new Error('Local permissions are closed')
  }

  async function write(next: LocalPermissions, drawn: number, confirm?: () => Promise<void>): Promise<void> {
    const assertNewest = () => {
      if (isClosed || generation !== drawn) throw new Error('Local permissions changed')
    }
    assertNewest()
    const content = JSON.stringify(next)
    if (!hasAtMostBytes(content, longestFile)) throw new Error('Local permission history is full')
    await prepareReplacement(path, content, async (replace) => {
      await confirm?.()
      assertNewest()
      replace()
      record = next
    })
  }

  function check({ binding, trustedAgents = [], folders }: Setup): void {
    validateDeviceBinding(binding)
    checkTrustedAgents(trustedAgents)
    checkFolders(folders)
  }

  const keptFor = (binding: DeviceBinding) => (record && isSameBinding(record.binding, binding) ? record : null)

  return {
    state: {
      current: () => record,
      get isConfiguring() {
        return configuring !== null
      },
      signalOf: (lifetime) => lifetimes[lifetime].signal,
      async replace(next, confirm) {
        await write(next, ++generation, confirm)
        notify()
      },
      pauseComputer(next) {
        lifetimes.computer.abort(new Error('Computer control is paused on this computer'))
        record = next
        notify()
      },
      renew,
      assertOpen,
    },
    subscribe(listener) {
      assertOpen()
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    snapshot() {
      assertOpen()
      return structuredClone(record)
    },
    async preview(setup) {
      check(setup)
      assertOpen()
      const [before, noted] = [keptFor(setup.binding), generation]
      const roots = await resolveRoots(setup.folders)
      if (isClosed || generation !== noted) throw new Error('Local permissions changed during review')
      mergeRules(before, roots, setup.trustedAgents ?? [])
    },
    async configure(given) {
      if (!isOneOf(accessModes, given.access)) throw new Error('Invalid local access mode')
      check(given)
      assertOpen()
      const { binding, folders, trustedAgents = [], access } = structuredClone(given)
      const drawn = ++generation
      configuring = drawn
      const before = keptFor(binding)
      const staysWithMachine = before?.access === 'machine' && access === 'machine'
      renew('root', 'computer', ...(staysWithMachine ? [] : (['workerCleanup'] as const)))
      notify()
      try {
        const roots = await resolveRoots(folders)
        const { computerEnabled } = before ?? {}
        const next: LocalPermissions = {
          version: 1,
          binding,
          roots,
          access,
          ...(computerEnabled !== undefined && { computerEnabled }),
          rules: mergeRules(before, roots, trustedAgents),
        }
        await write(next, drawn)
      } finally {
        if (configuring === drawn) {
          configuring = null
          notify()
        }
      }
    },
    close() {
      if (isClosed) return
      isClosed = true
      generation += 1
      for (const lifetime of Object.values(lifetimes)) lifetime.abort(new Error('Local permissions are closed'))
      notify()
      listeners.clear()
    },
  }
}
