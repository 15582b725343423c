import { flushSync } from 'react-dom'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import type { Device } from '#ui/state/api/device-records.ts'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'
import { currentDevice, readRegistry } from './registry.ts'

export interface RemovalQuestionProps {
  /** Stays while the question fades out. */
  device: Device | null
  isOpen: boolean
  setIsOpen: (isOpen: boolean) => void
  registry: DeviceRegistry
  /** The question has closed, and what opened it went with the computer. */
  onRemoved: () => void
}

export function RemovalQuestion({ device, isOpen, setIsOpen, registry, onRemoved }: RemovalQuestionProps) {
  const isThere = () => device !== null && currentDevice(registry, device.id) !== undefined

  async function remove(): Promise<void> {
    try {
      await registry.remove(device!.id)
    } catch {
      // Only the answer may be lost.
      await readRegistry(registry).catch(() => undefined)
      if (isThere()) throw new Error('Could not confirm removal. Refresh your computers to check, or try again.')
    }
  }

  return (
    <ConfirmDialog
      tone="danger"
      open={isOpen}
      onOpenChange={(open) => {
        flushSync(() => setIsOpen(open))
        if (!open && !isThere()) onRemoved()
      }}
      title={`Remove ${device?.name ?? 'this computer'}?`}
      description="This disconnects the computer from Quillmar. Agents will no longer be able to use it."
      confirmLabel="Remove computer"
      pendingLabel="Removing…"
      onConfirm={remove}
    />
  )
}
