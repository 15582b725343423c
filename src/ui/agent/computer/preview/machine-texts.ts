import { lazily } from '#shared/lazily.ts'
import { formatDay } from '#ui/base/common/times.ts'
import type { ComputerFleet, ComputerMachine, MachineState } from '#ui/state/api/agent-computer-records.ts'

const oneDecimal = lazily(() => new Intl.NumberFormat(undefined, { maximumFractionDigits: 1 }))
const whole = lazily(() => new Intl.NumberFormat(undefined, { maximumFractionDigits: 0 }))

export const formatGigabytes = (megabytes: number) => oneDecimal().format(megabytes / 1024)
const formatMinutes = (minutes: number) => (minutes < 10 ? oneDecimal() : whole()).format(minutes)

export function machineSizeText({ memory_mb, cpu_count, disk_mb }: ComputerMachine): string {
  return [
    memory_mb && `${formatGigabytes(memory_mb)} GB RAM`,
    cpu_count && `${whole().format(cpu_count)} ${cpu_count === 1 ? 'CPU' : 'CPUs'}`,
    disk_mb && `${formatGigabytes(disk_mb)} GB disk`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** In steps, since it goes on for as long as the machine does. */
const pulsingHalo =
  'relative before:absolute before:-inset-0.75 before:animate-spinner-pulse before:rounded-full before:bg-tone-success/30 before:[animation-timing-function:steps(6)] motion-reduce:before:animate-none'

export const machineStates: Record<MachineState, { readonly label: string; readonly look: string }> = {
  running: { label: 'Running', look: `bg-tone-success ${pulsingHalo}` },
  standby: { label: 'Standby', look: 'border-2 border-fg-subtle' },
  starting: {
    label: 'Starting',
    look: 'border-2 border-tone-info border-t-transparent animate-ui-spin motion-reduce:animate-none',
  },
  failed: { label: 'Failed', look: 'bg-tone-danger' },
  stopped: { label: 'Stopped', look: 'border border-dashed border-fg-subtle' },
  not_started: { label: 'Not started', look: 'border border-dashed border-fg-subtle' },
  unknown: { label: 'Unknown', look: 'border border-dashed border-fg-subtle' },
}

export interface FleetTexts {
  readonly total: number
  readonly states: string
  readonly rate: string
  readonly period: string
}

function rateText(fleet: ComputerFleet, unit: string): string {
  const { rate_is_partial: isPartial, agent_minutes_per_hour: rate } = fleet
  if (isPartial === null) return 'Current usage unavailable'
  if (rate > 0) {
    return isPartial
      ? `Using at least ${whole().format(Math.floor(rate))} ${unit} an hour`
      : `Using about ${formatMinutes(rate)} ${unit} an hour`
  }
  return isPartial ? 'Current usage unavailable' : 'No compute usage right now'
}

export function fleetTexts(fleet: ComputerFleet): FleetTexts {
  const unit = fleet.minute_unit === 'orlet_2x' ? 'compute minutes' : 'agent minutes'
  const total = fleet.machines.length + fleet.unchecked_count
  const unknown = fleet.unknown_count ?? total
  const states = [
    `${fleet.running_count} running`,
    `${fleet.standby_count ?? 0} on standby`,
    ...(unknown > 0 ? [`${unknown} unknown`] : []),
  ]
  const start = new Date(fleet.period_started_at)
  const since = Number.isNaN(start.getTime()) ? '' : ` since ${formatDay(start)}`
  return {
    total,
    states: unknown === total ? 'Machine status unavailable' : states.join(' · '),
    rate: rateText(fleet, unit),
    period: `${formatMinutes(fleet.agent_minutes_this_period)} ${unit} used${since}, about an hour behind`,
  }
}
