import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { LocalComputerStatus } from '#shared/device-status.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { MousePointer2 } from '#ui/base/kit/icons/registry.ts'
import { useOpenSettings } from '#ui/base/shell/settings-dialogs.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import type { LocalDevice } from './this-computer/local-device.ts'
import { thisComputerOf } from './this-computer/this-computer.ts'
import { useBrowserTarget } from './use-browser-target.ts'

const readEveryMs = 1000

interface ControlRecord {
  readonly deviceId: string
  readonly computer: LocalComputerStatus
}

/** Says that an agent has this computer's mouse and keyboard, and takes them back. */
export function ComputerControlStatus() {
  const data = useShell((snapshot) => snapshot.data)
  return data && pageBridge.currentComputerControl ? <CurrentControl data={data} /> : null
}

function CurrentControl({ data }: { data: WorkspaceCache }) {
  const [record, setRecord] = useState<ControlRecord | null>(null)
  const [isUnavailable, setIsUnavailable] = useState(false)

  const newest = useRef(0)

  useEffect(() => {
    async function read(): Promise<void> {
      const number = ++newest.current
      try {
        const answer = await pageBridge.currentComputerControl?.()
        if (number !== newest.current) return
        setRecord(answer?.computer ? { deviceId: answer.deviceId, computer: answer.computer } : null)
        setIsUnavailable(false)
      } catch {
        if (number === newest.current) setIsUnavailable(true)
      }
    }
    const stop = pollWhileVisible(read, readEveryMs)
    const onFocus = () => void read()
    addEventListener('focus', onFocus)
    return () => {
      stop()
      removeEventListener('focus', onFocus)
    }
  }, [data])

  if (!record) return null
  const { activity, state } = record.computer
  if (!activity && state !== 'stopping' && state !== 'attention') return null
  return (
    <div role="status" className="pt-1 pb-1.5">
      <StopButton
        key={record.deviceId}
        data={data}
        device={thisComputerOf(data).device(record.deviceId)}
        computer={record.computer}
        isUnavailable={isUnavailable}
        onStopped={(computer) => {
          newest.current++
          setRecord({ ...record, computer })
        }}
      />
    </div>
  )
}

interface StopButtonProps {
  data: WorkspaceCache
  device: LocalDevice
  computer: LocalComputerStatus
  isUnavailable: boolean
  onStopped: (computer: LocalComputerStatus) => void
}

function StopButton({ data, device, computer: { state, activity }, isUnavailable, onStopped }: StopButtonProps) {
  const openDevices = useOpenSettings('devices', data, useBrowserTarget())
  const { isChangingControl } = useSyncExternalStore(device.subscribe, device.getSnapshot)
  const needsAttention = state === 'attention'
  const isStopping = isChangingControl || state === 'stopping'
  const who = [activity?.agentName || 'An authorized agent', activity?.userName].filter(Boolean).join(' · ')
  const stopText = isStopping ? 'Stopping…' : 'Stop computer control'
  const stopLabel = isUnavailable
    ? 'Computer status unavailable — try stopping control'
    : `${who} — Stop computer control`

  async function stop(): Promise<void> {
    if (!(await device.allowControl(false))) return openDevices()
    const { status } = device.getSnapshot()
    if (status?.computer) onStopped(status.computer)
  }

  return (
    <Button
      variant="danger"
      size="compact-md"
      block
      icon={MousePointer2}
      aria-label={needsAttention ? 'Computer control needs attention — open Devices' : stopLabel}
      title={needsAttention ? undefined : stopLabel}
      disabled={!needsAttention && isStopping}
      focusableWhenDisabled
      onClick={() => (needsAttention ? openDevices() : void stop())}
    >
      <span className="truncate group-data-collapsed/navigation:hidden">
        {needsAttention ? 'Computer control needs attention' : stopText}
      </span>
    </Button>
  )
}
