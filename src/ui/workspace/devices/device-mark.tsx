import { devicePlatforms } from '#ui/base/common/device-presentation.ts'
import { timeFormat } from '#ui/base/common/times.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { PlatformMark } from '#ui/base/kit/icons/platform-mark.tsx'
import { Laptop } from '#ui/base/kit/icons/registry.ts'
import type { Device } from '#ui/state/api/device-records.ts'

const platformOf = ({ platform = '' }: Device) =>
  Object.hasOwn(devicePlatforms, platform) ? devicePlatforms[platform as keyof typeof devicePlatforms] : null

export function DeviceMark({ device }: { device: Device }) {
  const platform = platformOf(device)
  return platform ? <PlatformMark platform={platform.mark} tone="muted" /> : <Icon icon={Laptop} tone="muted" />
}

const formatChecked = timeFormat({ dateStyle: 'short', timeStyle: 'short' })

function channelName(channel: string | undefined): string | null {
  if (channel === undefined || channel === 'release') return null
  return channel === 'alpha' ? 'Alpha' : 'Dev'
}

/** What there is to say of a computer in one line. */
export function describeDevice(device: Device, isThis: boolean): string {
  const { channel, connection_status: status, connection_checked_at: checkedAt } = device
  const checked = status !== 'connected' && checkedAt && `Last checked ${formatChecked(checkedAt)}`
  return [platformOf(device)?.label, isThis && 'This computer', channelName(channel), checked]
    .filter(Boolean)
    .join(' · ')
}
