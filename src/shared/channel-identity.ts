import { buildSettings } from './build-settings.ts'

export const channels = ['dev', 'alpha', 'release'] as const
export type Channel = (typeof channels)[number]

export interface ChannelIdentity {
  readonly channel: Channel
  readonly name: string
  readonly executable: string
  readonly bundleId: string
  readonly scheme: string
  readonly icon: string
  readonly updates: boolean
  readonly windowsAppId: string
}

const rows: Record<Channel, { name: string; executable: string; bundleSuffix: string; scheme: string; icon: string }> =
  {
    dev: {
      name: 'Quillmar Dev',
      executable: 'QuillmarDev',
      bundleSuffix: 'desktop.dev',
      scheme: 'quillmar-dev',
      icon: 'quillmar-dev',
    },
    alpha: {
      name: 'Quillmar Alpha',
      executable: 'QuillmarAlpha',
      bundleSuffix: 'desktop.alpha',
      scheme: 'quillmar-alpha',
      icon: 'quillmar-alpha',
    },
    release: {
      name: 'Quillmar',
      executable: 'Quillmar',
      bundleSuffix: 'desktop',
      scheme: 'quillmar',
      icon: 'quillmar-macos-v2',
    },
  }

export function channelIdentityFor(channel: Channel): ChannelIdentity {
  const { bundleSuffix, ...row } = rows[channel]
  return {
    channel,
    ...row,
    bundleId: `${buildSettings.bundlePrefix}.${bundleSuffix}`,
    updates: channel === 'release',
    windowsAppId: [buildSettings.windowsAppPrefix, 'squirrel', row.executable, row.executable].join('.'),
  }
}
