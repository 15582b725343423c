import type { ReactNode } from 'react'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import {
  AlarmClock,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  Clock,
  Square,
  XCircle,
} from '#ui/base/kit/icons/registry.ts'
import type { TextProps } from '#ui/base/kit/text.tsx'

export interface ThreadStatus {
  readonly label: string
  readonly icon: ReactNode
  readonly tone: NonNullable<TextProps['tone']>
}

const figure = (icon: typeof Clock) => <Icon icon={icon} size="sm" />
const done = figure(CircleCheck)
const clock = figure(Clock)
const spinner = <DotGridSpinner className="size-3.5" />

const groups: Readonly<Record<string, ThreadStatus>> = {
  needs: { label: 'Needs you', icon: figure(CircleAlert), tone: 'warning' },
  failed: { label: "Couldn't finish", icon: figure(XCircle), tone: 'danger' },
  working: { label: 'Working', icon: spinner, tone: 'success' },
  queued: { label: 'Queued', icon: clock, tone: 'muted' },
  waiting: { label: 'Waiting for report', icon: clock, tone: 'muted' },
  done: { label: 'Done', icon: done, tone: 'muted' },
}

export const snoozedStatus: ThreadStatus = { label: 'Snoozed', icon: figure(AlarmClock), tone: 'muted' }

/** A group that is newer than this program, or none, counts as done. */
export const groupStatus = (group: string | null | undefined): ThreadStatus =>
  (group && Object.hasOwn(groups, group) ? groups[group] : undefined) ?? groups.done!

const localStatuses: Readonly<Record<string, ThreadStatus>> = {
  running: { label: 'Running', icon: spinner, tone: 'muted' },
  waiting: { label: 'Waiting for you', icon: figure(CircleAlert), tone: 'warning' },
  failed: { label: 'Failed', icon: figure(XCircle), tone: 'danger' },
  stopped: { label: 'Stopped', icon: figure(Square), tone: 'muted' },
  done: { label: 'Done', icon: done, tone: 'muted' },
  idle: { label: 'Idle', icon: done, tone: 'muted' },
  offline: { label: 'Offline', icon: figure(CircleDashed), tone: 'muted' },
}

export const localStatus = (status: string | null): ThreadStatus =>
  (status && Object.hasOwn(localStatuses, status) ? localStatuses[status] : undefined) ?? {
    label: 'Status unavailable',
    icon: figure(CircleDashed),
    tone: 'muted',
  }
