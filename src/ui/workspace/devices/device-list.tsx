import type { Ref } from 'react'
import { addDeviceSelection, deviceStatusLabel } from '#ui/base/common/device-presentation.ts'
import { StatusDot } from '#ui/base/kit/badge.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Plus, RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { ListItem } from '#ui/base/kit/list-item.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import type { Device } from '#ui/state/api/device-records.ts'
import { DeviceMark } from './device-mark.tsx'

export interface DeviceListProps {
  devices: readonly Device[]
  thisDeviceId: string | null
  /** The id of a computer, or that of "Add device". */
  selection: string | null
  isLoading: boolean
  isRefreshing: boolean
  disabled: boolean
  refreshButton: Ref<HTMLButtonElement>
  onSelect: (selection: string) => void
  onRefresh: () => void
}

export const DeviceList = ({
  devices,
  thisDeviceId,
  selection,
  isLoading,
  isRefreshing,
  disabled,
  refreshButton,
  onSelect,
  onRefresh,
}: DeviceListProps) => (
  <nav aria-label="Computers" className="flex min-h-0 flex-col border-e border-line-soft max-sm:border-e-0">
    <ScrollArea autoHide className="flex-1" contentClassName="p-2">
      {isLoading && (
        <p role="status" className="p-2 text-ui-compact text-fg-muted">
          Loading devices…
        </p>
      )}
      <ul className="flex flex-col gap-0.5">
        {devices.map((device) => {
          const isConnected = device.connection_status === 'connected'
          return (
            <li key={device.id}>
              <ListItem
                density="compact"
                leading={<DeviceMark device={device} />}
                title={device.name ?? 'Unnamed computer'}
                description={
                  device.id === thisDeviceId ? 'This computer' : deviceStatusLabel(device.connection_status ?? '')
                }
                trailing={isConnected && <StatusDot className="size-2" />}
                aria-current={device.id === selection || undefined}
                className={device.id === selection ? 'bg-selected hovered:bg-selected' : undefined}
                disabled={disabled}
                onClick={() => onSelect(device.id)}
              />
            </li>
          )
        })}
      </ul>
    </ScrollArea>
    <div className="flex items-center gap-1 p-2">
      <Button
        variant="outline"
        size="compact"
        trailingIcon={Plus}
        className={mergeClassNames('flex-1 justify-between', selection === addDeviceSelection && 'bg-selected')}
        aria-pressed={selection === addDeviceSelection}
        disabled={disabled}
        onClick={() => onSelect(addDeviceSelection)}
      >
        Add device
      </Button>
      <IconButton
        ref={refreshButton}
        icon={RefreshCw}
        label="Refresh computers"
        size="compact"
        disabled={isRefreshing}
        focusableWhenDisabled
        onClick={onRefresh}
      />
    </div>
  </nav>
)
