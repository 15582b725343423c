import { menuSeparator, type TrayView } from '#platform/contract.ts'
import type { LocalComputerStatus } from '#shared/device-status.ts'

export interface TrayState {
  /** Of the application. */
  readonly name: string
  readonly computer: LocalComputerStatus | null
  /** The last reading failed, so nothing is known of now. */
  readonly isUnavailable: boolean
  readonly isStopping: boolean
}

export interface TrayActions {
  open(): void
  /** Missing where agents cannot control the screen. */
  stopComputer?(): void
  stopAll(): void
}

function tooltipOf({ name, computer, isUnavailable }: TrayState): string {
  const state = () => {
    if (isUnavailable) return 'Computer status unavailable'
    if (computer?.activity) return `${computer.activity.agentName ?? 'Agent'} has an active control request`
    return computer?.state === 'paused' ? 'Computer control paused' : 'Computer connected'
  }
  return `${name} · ${state()}`
}

export function trayViewOf(state: TrayState, { open, stopComputer, stopAll }: TrayActions): TrayView {
  const { name, computer, isStopping } = state
  const { activity } = computer ?? {}
  const who = activity && [activity.agentName ?? 'Agent', activity.userName].filter(Boolean).join(' · ')
  return {
    tooltip: tooltipOf(state),
    menu: [
      { label: `Open ${name}`, run: open },
      ...(who ? [{ label: who }] : []),
      ...(stopComputer
        ? [
            {
              label: isStopping ? 'Stopping computer control…' : 'Stop computer control',
              run: !isStopping && computer?.enabled ? stopComputer : undefined,
            },
          ]
        : []),
      menuSeparator,
      { label: 'Stop all device work', run: stopAll },
    ],
  }
}
