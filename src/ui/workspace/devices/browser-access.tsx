import { useAction } from '#ui/base/common/use-action.ts'
import { userBrowserAccessOptions } from '#ui/base/common/device-presentation.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Select } from '#ui/base/kit/select.tsx'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'
import { orSay } from './registry.ts'
import { DeviceListGroup, DeviceSetting } from './section-parts.tsx'

const failure = 'Could not save. Check your connection and try again.'

export interface UserBrowserAccessProps {
  deviceId: string
  access: string
  registry: DeviceRegistry
}

/** Whether agents may use the person's own browser on a computer. */
export function UserBrowserAccessSection({ deviceId, access, registry }: UserBrowserAccessProps) {
  const { pending, error, run } = useAction()
  async function change(next: string): Promise<void> {
    await registry.userBrowserAccess(deviceId, next)
    if (next === 'off') await pageBridge.releaseUserBrowser?.(deviceId)
  }
  return (
    <DeviceListGroup label="Your browser">
      <DeviceSetting
        label="Let agents use my browser"
        description="Your Chrome, Arc, Brave or Edge, signed in as you. Turn on remote debugging at chrome://inspect once; agents never read passwords or cookies."
        error={error}
        disabled={pending}
      >
        <Select
          size="sm"
          options={userBrowserAccessOptions}
          value={access}
          onValueChange={(next) => {
            if (next !== access) void run(() => orSay(failure, () => change(next)), failure)
          }}
        />
      </DeviceSetting>
    </DeviceListGroup>
  )
}
