import { useRef, useState } from 'react'
import type { DesktopBridge } from '#bridge/operations.ts'
import { addDeviceSelection } from '#ui/base/common/device-presentation.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Laptop } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import type { BrowserTarget } from '#ui/base/shell/settings-dialogs.ts'
import { createApiClient } from '#ui/state/api/api-client.ts'
import type { Device } from '#ui/state/api/device-records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useHasReadFailed, useRow } from '#ui/state/cache/use-collection.ts'
import { AddDevicePanel } from './add-device-panel.tsx'
import { BrowserNetworkSection } from './browser-network/browser-network-section.tsx'
import { DeviceList } from './device-list.tsx'
import { orSay } from './registry.ts'
import { RemovalQuestion } from './removal-question.tsx'
import { Alert } from './section-parts.tsx'
import { SelectedDevice } from './selected-device.tsx'
import { thisComputerOf } from './this-computer/this-computer.ts'
import { useThisComputer } from './this-computer/use-this-computer.ts'
import { useRefresh } from './use-refresh.ts'

export interface DevicesDialogProps {
  data: WorkspaceCache
  browserTarget?: BrowserTarget | undefined
  onClose: () => void
}

/** The organization's computers: which there are, who may use each, and for what. */
export const DevicesDialog = ({ data, browserTarget, onClose }: DevicesDialogProps) => (
  <Dialog open onOpenChange={(open) => open || onClose()}>
    <DialogContent
      layout="inset"
      data-ui-target="settings.devices"
      className="h-[min(85dvh,40rem)] max-w-3xl gap-0 p-0"
    >
      <DialogHeader className="border-b border-line-soft px-5 pt-4 pb-4">
        <DialogTitle>Devices</DialogTitle>
        <DialogDescription>Computers your agents can work on.</DialogDescription>
      </DialogHeader>
      <Devices data={data} browserTarget={browserTarget} />
    </DialogContent>
  </Dialog>
)

function Devices({ data, browserTarget }: Omit<DevicesDialogProps, 'onClose'>) {
  const registry = data.devices()
  const devices = useRow(registry.collection, 'registry')?.value
  const hasReadFailed = useHasReadFailed(registry.collection)
  const [api] = useState(() => createApiClient(pageBridge as DesktopBridge))
  const [chosen, setChosen] = useState<string | null>(null)
  const [isRenaming, setIsRenaming] = useState(false)
  const [leaving, setLeaving] = useState<Device | null>(null)
  const [isAskingToRemove, setIsAskingToRemove] = useState(false)
  const refreshButton = useRef<HTMLButtonElement>(null)
  const rename = useAction()
  const retry = useAction()
  const { connection } = thisComputerOf(data)
  const { refresh, isRefreshing } = useRefresh(registry, connection, retry.clearError)
  const own = useThisComputer(connection, devices, refresh, setChosen)

  const selection = chosen ?? defaultSelection()
  const selected = devices?.find(({ id }) => id === selection)
  const coding = devices?.find((device) => device.coding_connection)

  /** Nothing until it is known whether this computer is one of them: the view would jump under the mouse. */
  function defaultSelection(): string | null {
    if (!devices || !own.isKnown) return null
    if (devices.some(({ id }) => id === own.id)) return own.id
    return own.offer ? addDeviceSelection : (devices[0]?.id ?? addDeviceSelection)
  }

  function retryCodingConnection(deviceId: string): void {
    const failure = 'Could not confirm the connection retry. Refresh to check its status.'
    void retry.run(() => orSay(failure, () => registry.retryControl(deviceId)), failure)
  }

  return (
    <div
      ref={keepFocusInside}
      className="grid min-h-0 flex-1 grid-cols-[13.5rem_minmax(0,1fr)] max-sm:block max-sm:overflow-y-auto"
    >
      <DeviceList
        devices={devices ?? []}
        thisDeviceId={own.id}
        selection={selection}
        isLoading={devices === undefined && !hasReadFailed}
        isRefreshing={isRefreshing}
        disabled={rename.pending}
        refreshButton={refreshButton}
        onSelect={(next) => {
          setChosen(next)
          setIsRenaming(false)
        }}
        onRefresh={refresh}
      />
      <ScrollArea autoHide fade="end" contentClassName="px-6 pt-4 pb-6" key={selected?.id}>
        {hasReadFailed && <Alert>Could not refresh devices. Check your connection and try again.</Alert>}
        {own.error && <Alert>{own.error}</Alert>}
        {selected && (
          <SelectedDevice
            data={data}
            device={selected}
            own={selected.id === own.id ? own : null}
            rename={rename}
            isRenaming={isRenaming}
            setIsRenaming={setIsRenaming}
            onRemove={() => {
              setLeaving(selected)
              setIsAskingToRemove(true)
            }}
            organization={
              coding?.coding_connection && {
                connection: coding.coding_connection,
                pending: retry.pending,
                error: retry.error,
                retry: () => retryCodingConnection(coding.id),
              }
            }
            isRefreshing={isRefreshing}
            onRefresh={refresh}
          />
        )}
        {!selected && devices === null && (
          <EmptyState
            icon={Laptop}
            title="Device connections unavailable"
            description="Device connections are not enabled for this organization."
          />
        )}
        {!selected && devices && selection !== null && <AddDevicePanel connect={own.offer} />}
        {!selected && own.removeServices && (
          <Button
            variant="ghost"
            size="compact"
            flush="start"
            className="mt-4"
            disabled={own.removeServices.disabled}
            focusableWhenDisabled
            onClick={own.removeServices.run}
          >
            Remove local device connections…
          </Button>
        )}
        {browserTarget && <BrowserNetworkSection target={browserTarget} api={api.workspace} />}
      </ScrollArea>
      <RemovalQuestion
        device={leaving}
        isOpen={isAskingToRemove}
        setIsOpen={setIsAskingToRemove}
        registry={registry}
        onRemoved={() => {
          refreshButton.current?.focus()
          setChosen(null)
          refresh()
        }}
      />
    </div>
  )
}
