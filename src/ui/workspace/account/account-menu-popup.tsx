import { type ReactElement, useState } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuText,
  MenuTrigger,
} from '#ui/base/kit/menu.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useOpenSettings } from '#ui/base/shell/settings-dialogs.ts'
import { showComputerProcessesStore, useShowComputerProcesses } from '#ui/state/show-computer-processes.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { loadDevicesDialog } from '../devices/load-dialog.ts'
import { useBrowserTarget } from '../devices/use-browser-target.ts'
import { CheckForUpdatesItem } from './check-for-updates-item.tsx'

const loadDialogs = () => void loadDevicesDialog().catch(() => undefined)

export interface AccountMenuPopupProps {
  /** The name of the menu, for whoever has none. */
  label: string
  trigger: ReactElement
  defaultOpen: boolean
}

/** The account menu with the button that opens it. */
export function AccountMenuPopup({ label, trigger, defaultOpen }: AccountMenuPopupProps) {
  const { workspace } = useWorkspace()
  const data = useShell((snapshot) => snapshot.data)
  const me = useShell((snapshot) => snapshot.me)
  const preferences = useRow(data?.preferences, 'desktop')
  const openAppearance = useOpenSettings('appearance')
  const openDevices = useOpenSettings('devices', data, useBrowserTarget())
  const openSubscriptions = useOpenSettings('subscriptions', data)
  const hasProcesses = useShowComputerProcesses()
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function run(action: () => Promise<unknown>, failure: string) {
    if (isBusy) return
    setIsBusy(true)
    setError(null)
    try {
      await action()
    } catch {
      setError(failure)
    }
    setIsBusy(false)
  }

  const toggleNotifications = (enabled: boolean) =>
    void run(async () => data?.savePreferences(enabled), 'Could not save notification preferences. Try again.')
  const signOut = () =>
    void run(() => workspace.signOut(), 'Could not stop this computer’s background service. Try signing out again.')

  return (
    // A failure that comes after the menu was closed is read when it opens again.
    <Menu defaultOpen={defaultOpen} onOpenChangeComplete={(open) => (open ? loadDialogs() : setError(null))}>
      <MenuTrigger render={trigger} />
      <MenuContent side="top" align="start" className="w-64">
        <div className="flex flex-col px-(--menu-row-px) py-(--menu-row-py)">
          <Text weight="medium" truncate>
            {me?.name || label}
          </Text>
          {me?.email && (
            <Text size="sm" tone="muted" truncate title={me.email}>
              {me.email}
            </Text>
          )}
        </div>
        <MenuSeparator />
        <MenuItem icon={iconRegistry.Settings2} onClick={openAppearance}>
          Appearance
        </MenuItem>
        <CheckForUpdatesItem />
        {data && (
          <>
            <MenuItem icon={iconRegistry.Laptop} onClick={openDevices}>
              Devices
            </MenuItem>
            <MenuItem icon={iconRegistry.AiBrain} onClick={openSubscriptions}>
              Subscriptions
            </MenuItem>
          </>
        )}
        <MenuCheckboxItem
          icon={iconRegistry.Bell}
          checked={preferences?.notificationsEnabled ?? false}
          disabled={isBusy || data === null || !pageBridge.notifyAgent}
          closeOnClick={false}
          onCheckedChange={toggleNotifications}
        >
          Desktop notifications
        </MenuCheckboxItem>
        <MenuCheckboxItem
          icon={iconRegistry.Terminal}
          checked={hasProcesses}
          closeOnClick={false}
          onCheckedChange={showComputerProcessesStore.set}
        >
          Show computer processes
        </MenuCheckboxItem>
        {error && (
          <MenuText role="alert" tone="danger">
            {error}
          </MenuText>
        )}
        <MenuSeparator />
        <MenuItem icon={iconRegistry.LogOut} disabled={isBusy} closeOnClick={false} onClick={signOut}>
          Sign out
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
