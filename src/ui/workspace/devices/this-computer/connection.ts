import { dequal } from 'dequal/lite'
import type { DevicesNativeStatus } from '#bridge/devices.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import { isObject } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'

export interface ConnectionState {
  readonly status: DevicesNativeStatus | null
  /** Whether the core has answered, or failed to. Before, nobody knows whether this computer is connected. */
  readonly isKnown: boolean
  /** This build can connect this computer. */
  readonly isAvailable: boolean
  /** What runs, and may wait for the person. */
  readonly action: 'connect' | 'background' | 'removal' | null
  readonly error: string | null
  readonly connectError: 'revoked' | 'unavailable' | null
}

/** This computer's connection to the organization. */
export interface Connection extends ReadableStore<ConnectionState> {
  /** Keeps the status fresh while somebody looks. Returns what ends it, and what failed until then is forgotten. */
  follow(): () => void
  read(): Promise<void>
  /** Gives the id under which this computer is connected now. */
  connect(): Promise<string | null>
  setBackground(isEnabled: boolean): Promise<void>
  /** Asks the person first. */
  removeServices(): Promise<void>
}

const readEveryMs = 5000

export function createConnection(bridge: Partial<DesktopBridge>): Connection {
  const store = createSnapshotStore<ConnectionState>({
    status: null,
    isKnown: false,
    isAvailable: false,
    action: null,
    error: null,
    connectError: null,
  })
  /** A read that began before an operation says nothing of what came of it. */
  let newest = 0
  /** It was seen without a connection since the person last did something about it. */
  let wasApart = false

  function update(change: Partial<ConnectionState>): void {
    const next = { ...store.getSnapshot(), ...change }
    if (!dequal(next, store.getSnapshot())) store.set(next)
  }

  async function askAvailability(): Promise<boolean> {
    return store.getSnapshot().isAvailable || ((await bridge.devicesAvailable?.().catch(() => false)) ?? false)
  }

  async function read(): Promise<void> {
    if (store.getSnapshot().action) return
    const number = ++newest
    const [isAvailable, answer] = await Promise.all([
      askAvailability(),
      Promise.resolve(bridge.deviceBackgroundStatus?.()).then(
        (status): Partial<ConnectionState> => ({ status: status ?? null }),
        (): Partial<ConnectionState> => ({ error: 'Could not read background settings. Reopen Devices to try again.' }),
      ),
    ])
    if (number !== newest) return
    const { status } = answer
    if (status?.deviceId === null) wasApart = true
    // It has connected by itself after all.
    const isMended = Boolean(status?.deviceId) && wasApart
    update({ ...answer, isAvailable, isKnown: true, ...(isMended && { connectError: null }) })
  }

  async function run(
    action: NonNullable<ConnectionState['action']>,
    work: () => Promise<Partial<ConnectionState>>,
    failure: Partial<ConnectionState>,
  ): Promise<void> {
    if (store.getSnapshot().action) return
    newest++
    wasApart = false
    update({ action, error: null, connectError: null })
    update({ ...(await work().catch(() => failure)), action: null })
    await read()
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    read,

    follow() {
      const readNow = () => void read()
      const stopPolling = pollWhileVisible(read, readEveryMs)
      // The event is there in every build, also without anybody behind it.
      const stopListening = bridge.deviceBackgroundStatus && bridge.onDeviceBackgroundChanged?.(readNow)
      addEventListener('focus', readNow)
      return () => {
        stopPolling()
        stopListening?.()
        removeEventListener('focus', readNow)
        update({ error: null, connectError: null })
      }
    },

    async connect() {
      let deviceId: string | null = null
      await run(
        'connect',
        async () => {
          const answer = await bridge.connectDevice?.()
          if (!isObject(answer)) return {}
          if (answer.error) return { connectError: answer.error === 'revoked' ? 'revoked' : 'unavailable' }
          if (typeof answer.id === 'string') deviceId = answer.id
          return {}
        },
        { connectError: 'unavailable' },
      )
      return deviceId
    },

    setBackground: (isEnabled) =>
      run(
        'background',
        async () => {
          const status = await bridge.setDeviceBackground?.(isEnabled)
          return status ? { status } : {}
        },
        { error: 'Could not change background startup. Check the installation and try again.' },
      ),

    removeServices: () =>
      run(
        'removal',
        async () => {
          const answer = await bridge.removeDeviceServices?.()
          const isUnfinished = answer?.cancelled === false && !answer.complete
          return isUnfinished
            ? { error: 'Some local connections could not be removed. Try again before uninstalling Quillmar.' }
            : {}
        },
        { error: 'Could not remove local connections. Try again.' },
      ),
  }
}
