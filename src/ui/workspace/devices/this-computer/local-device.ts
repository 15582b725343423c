import { dequal } from 'dequal/lite'
import type { DevicePermission } from '#bridge/devices.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'

export interface LocalDeviceState {
  /** As last known. Null for every computer but this one. */
  readonly status: LocalDeviceStatus | null
  /** A change of what agents may run is under way, and may wait for the person. */
  readonly isChangingTasks: boolean
  /** Goes beside it: whoever takes the mouse back must not wait for another question. */
  readonly isChangingControl: boolean
  /** The device service gave no answer, so `status` may be out of date. */
  readonly isLost: boolean
  readonly hasChangeFailed: boolean
}

/** What this computer's own device service allows, and what changes it. */
export interface LocalDevice extends ReadableStore<LocalDeviceState> {
  /** Keeps the status fresh while somebody looks. Returns what ends it, and what failed until then is forgotten. */
  follow(): () => void
  /** The whole of what agents may do here. */
  allowTasks(isAllowed: boolean): Promise<boolean>
  /** Their mouse, keyboard and view of the screen. */
  allowControl(isAllowed: boolean): Promise<boolean>
  requestPermission(permission: DevicePermission): Promise<boolean>
}

const readEveryMs = 1000

export function createLocalDevice(bridge: Partial<DesktopBridge>, deviceId: string): LocalDevice {
  const store = createSnapshotStore<LocalDeviceState>({
    status: null,
    isChangingTasks: false,
    isChangingControl: false,
    isLost: false,
    hasChangeFailed: false,
  })
  /** A read that began before a change was done says nothing of what came of it. */
  let newest = 0

  function update(change: Partial<LocalDeviceState>): void {
    const next = { ...store.getSnapshot(), ...change }
    if (!dequal(next, store.getSnapshot())) store.set(next)
  }

  const askStatus = async () => (await bridge.localDeviceStatus?.(deviceId)) ?? null

  /** What was known stays when nobody answers. */
  const readStatus = (): Promise<Partial<LocalDeviceState>> =>
    askStatus().then(
      (status) => ({ status, isLost: false }),
      () => ({ isLost: true }),
    )

  async function read(): Promise<void> {
    const number = ++newest
    const answer = await readStatus()
    if (number === newest) update(answer)
  }

  async function change(
    mark: 'isChangingTasks' | 'isChangingControl',
    action: () => Promise<LocalDeviceStatus | null>,
  ): Promise<boolean> {
    if (store.getSnapshot()[mark]) return false
    update({ [mark]: true, hasChangeFailed: false })
    const answer = await action().then(
      (status): Partial<LocalDeviceState> => ({ status, isLost: false }),
      async () => ({ ...(await readStatus()), hasChangeFailed: true }),
    )
    newest++
    update({ ...answer, [mark]: false })
    return !answer.hasChangeFailed
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,

    follow() {
      const stop = pollWhileVisible(read, readEveryMs)
      const onFocus = () => void read()
      addEventListener('focus', onFocus)
      return () => {
        stop()
        removeEventListener('focus', onFocus)
        update({ hasChangeFailed: false })
      }
    },

    allowTasks: (isAllowed) =>
      change('isChangingTasks', async () =>
        offered(isAllowed ? bridge.enableLocalDevice : bridge.disableLocalDevice)(deviceId),
      ),
    allowControl: (isAllowed) =>
      change('isChangingControl', async () => offered(bridge.setDeviceComputerControl)(deviceId, isAllowed)),
    requestPermission: (permission) =>
      change('isChangingControl', async () => {
        await offered(bridge.requestDeviceComputerPermission)(deviceId, permission)
        return askStatus()
      }),
  }
}

function offered<Operation>(operation: Operation | undefined): Operation {
  if (!operation) throw new Error('This computer cannot do that')
  return operation
}
