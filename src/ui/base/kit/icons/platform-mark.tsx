import AppleFigure from '@hugeicons/core-free-icons/AppleIcon'
import WindowsFigure from '@hugeicons/core-free-icons/WindowsNewIcon'
import type { ComponentProps } from 'react'
import { Icon } from '../icon.tsx'
import { defineIcon } from './define-icon.tsx'

const marks = {
  macos: defineIcon(AppleFigure, 'MacosMark'),
  windows: defineIcon(WindowsFigure, 'WindowsMark'),
  linux: defineIcon(
    [
      [
        'path',
        {
          key: 'body',
          d: 'M9 8.2V6.4C9 4 10.2 2.5 12 2.5S15 4 15 6.4v1.8c0 2 3.5 5 3.5 9 0 2.6-2.7 4.3-6.5 4.3s-6.5-1.7-6.5-4.3c0-4 3.5-7 3.5-9Z',
          stroke: 'currentColor',
          strokeLinecap: 'round',
          strokeLinejoin: 'round',
        },
      ],
      [
        'path',
        {
          key: 'face',
          d: 'M11 6.5h.01M13 6.5h.01M10.8 9.3l1.2.9 1.2-.9M8.8 17.5c0-2.5 1.4-4.5 3.2-4.5s3.2 2 3.2 4.5',
          stroke: 'currentColor',
          strokeLinecap: 'round',
          strokeLinejoin: 'round',
        },
      ],
    ],
    'LinuxMark',
  ),
}

export type Platform = keyof typeof marks

/** The glyph of an operating system. */
export function PlatformMark({
  platform,
  ...props
}: Omit<ComponentProps<typeof Icon>, 'icon'> & { platform: Platform }) {
  return <Icon icon={marks[platform]} {...props} />
}

/** The platform of a computer profile. */
export function ComputerProfileMark({ mac }: { mac: boolean }) {
  return <PlatformMark platform={mac ? 'macos' : 'linux'} />
}
