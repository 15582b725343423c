import { useRef, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { deviceStatusLabel } from '#ui/base/common/device-presentation.ts'
import type { Action } from '#ui/base/common/use-action.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import {
  CodingConnectionStatus,
  OrganizationConnection,
  type OrganizationConnectionProps,
} from './connection-notices.tsx'
import { DeviceActionsMenu, type DeviceActionsMenuProps } from './device-actions-menu.tsx'
import { DeviceDetails, type DeviceDetailsProps } from './device-details.tsx'
import { describeDevice, DeviceMark } from './device-mark.tsx'
import { DeviceNameForm } from './device-name-form.tsx'
import { Note } from './section-parts.tsx'
import { thisComputerOf } from './this-computer/this-computer.ts'

export interface SelectedDeviceProps extends DeviceDetailsProps, Pick<DeviceActionsMenuProps, 'onRemove'> {
  rename: Action
  isRenaming: boolean
  setIsRenaming: (isRenaming: boolean) => void
  organization: OrganizationConnectionProps | undefined
  isRefreshing: boolean
  onRefresh: () => void
}

export function SelectedDevice({
  data,
  device,
  own,
  rename,
  isRenaming,
  setIsRenaming,
  onRemove,
  organization,
  isRefreshing,
  onRefresh,
}: SelectedDeviceProps) {
  const actionsButton = useRef<HTMLButtonElement>(null)
  const name = device.name ?? 'Unnamed computer'
  const local = thisComputerOf(data).device(device.id)
  const { status: access } = useSyncExternalStore(local.subscribe, local.getSnapshot)
  // Until the person has said what agents may use, "Connected" would say too much.
  const status = own && access && !access.binding ? 'registered' : (device.connection_status ?? '')
  const isConnected = status === 'connected'
  return (
    <>
      <header className="flex items-start gap-3 pb-2">
        <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-selected">
          <DeviceMark device={device} />
        </span>
        {isRenaming ? (
          <DeviceNameForm
            name={name}
            action={rename}
            onRename={(next) => data.devices().rename(device.id, next)}
            onClose={() => {
              flushSync(() => setIsRenaming(false))
              actionsButton.current?.focus()
            }}
          />
        ) : (
          <>
            <div className="min-w-0 flex-1">
              <Text as="h3" size="heading" weight="semibold" breakWords>
                {name}
              </Text>
              <Note>{describeDevice(device, own !== null)}</Note>
            </div>
            <Badge
              tone={isConnected ? 'success' : 'strong'}
              variant={isConnected ? 'soft' : 'outline'}
              className="mt-0.5"
            >
              {deviceStatusLabel(status)}
            </Badge>
            <DeviceActionsMenu
              name={name}
              triggerRef={actionsButton}
              removeServices={own?.removeServices}
              onRename={() => {
                rename.clearError()
                setIsRenaming(true)
              }}
              onRemove={onRemove}
            />
          </>
        )}
      </header>
      {own?.status?.control && (
        <CodingConnectionStatus control={own.status.control} pending={isRefreshing} reconnect={onRefresh} />
      )}
      {organization && <OrganizationConnection {...organization} />}
      <div>
        <DeviceDetails data={data} device={device} own={own} />
      </div>
    </>
  )
}
