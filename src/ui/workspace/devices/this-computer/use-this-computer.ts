import { useEffect, useRef, useSyncExternalStore } from 'react'
import { connectThisComputerAction } from '#ui/base/common/device-presentation.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { Device } from '#ui/state/api/device-records.ts'
import type { Connection } from './connection.ts'

export interface ConnectOffer {
  readonly pending: boolean
  readonly disabled: boolean
  readonly error: 'revoked' | 'unavailable' | null
  run(): Promise<void>
}

/**
 * How this computer stands among those of the organization, and what the person may do about it. `refresh` runs
 * whenever it goes by another id or was removed elsewhere, `onConnected` when the person has connected it.
 */
export function useThisComputer(
  connection: Connection,
  devices: readonly Device[] | null | undefined,
  refresh: () => void,
  onConnected: (deviceId: string) => void,
) {
  const { status, action, isKnown, isAvailable, error, connectError } = useSyncExternalStore(
    connection.subscribe,
    connection.getSnapshot,
  )
  useEffect(() => connection.follow(), [connection])
  const id = status?.deviceId ?? null
  const isListed = devices?.some((device) => device.id === id)
  const known = useRef<{ id: string | null; isListed: boolean | undefined }>({ id: null, isListed: undefined })
  useEffect(() => {
    const last = known.current
    known.current = { id, isListed }
    if (id !== last.id || (last.isListed === true && isListed === false)) refresh()
  })

  const isBusy = action !== null
  const isPending = status?.pending === true
  const connect: ConnectOffer = {
    pending: action === 'connect' || isPending,
    disabled: isBusy || isPending,
    error: connectError,
    async run() {
      const connectedId = await connection.connect()
      if (connectedId !== null) onConnected(connectedId)
      refresh()
    },
  }
  const offer = connectThisComputerAction({
    available: isAvailable && isKnown,
    registryReady: Boolean(devices),
    native: status,
    manualError: connectError,
    connecting: connect.pending,
  })
  return {
    connection,
    /** Null while this computer is not connected. */
    id,
    status,
    isKnown,
    isBusy,
    error,
    /** Also for a computer that is connected, but was never set up. */
    connect,
    /** Null when there is nothing to connect. */
    offer: offer && connect,
    removeServices: pageBridge.removeDeviceServices && {
      disabled: isBusy || isPending,
      run: () => void connection.removeServices(),
    },
  }
}

export type ThisComputerControl = ReturnType<typeof useThisComputer>
