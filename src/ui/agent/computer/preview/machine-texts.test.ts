import { expect, test } from 'vitest'
import type { ComputerFleet, ComputerMachine } from '#ui/state/api/agent-computer-records.ts'
import { fleetTexts, machineSizeText } from './machine-texts.ts'
import { trendPoints } from './usage-trend.ts'

const machine: ComputerMachine = { id: 'm', kind: 'agent', name: 'Juniper', state: 'running', threads: [] }
const fleet: ComputerFleet = {
  machines: [machine],
  unchecked_count: 1,
  unknown_count: 0,
  running_count: 1,
  standby_count: null,
  workspace_count: 0,
  minute_unit: 'agent',
  rate_is_partial: false,
  agent_minutes_per_hour: 2.75,
  agent_minutes_this_period: 46.2,
  period_started_at: '2026-06-01T12:00:00Z',
}

test.for([
  [{}, 'Using about 2.8 agent minutes an hour'],
  [{ agent_minutes_per_hour: 12.4 }, 'Using about 12 agent minutes an hour'],
  [{ rate_is_partial: true }, 'Using at least 2 agent minutes an hour'],
  [{ rate_is_partial: true, agent_minutes_per_hour: 0 }, 'Current usage unavailable'],
  [{ rate_is_partial: null }, 'Current usage unavailable'],
  [{ agent_minutes_per_hour: 0, minute_unit: 'orlet_2x' }, 'No compute usage right now'],
] as const)('the rate with %o', ([change, rate]) => {
  expect(fleetTexts({ ...fleet, ...change }).rate).toBe(rate)
})

test('what is known of the machines', () => {
  expect(fleetTexts(fleet)).toMatchObject({ total: 2, states: '1 running · 0 on standby' })
  expect(fleetTexts({ ...fleet, unknown_count: 1 }).states).toBe('1 running · 0 on standby · 1 unknown')
  expect(fleetTexts({ ...fleet, unknown_count: null }).states).toBe('Machine status unavailable')
  expect(machineSizeText({ ...machine, memory_mb: 16_384, cpu_count: 1 })).toBe('16 GB RAM · 1 CPU')
  expect(machineSizeText(machine)).toBe('')
})

test('the newest value stands at the right edge, and gaps are skipped', () => {
  expect(trendPoints([0, null, 100])).toEqual(['115.9,31.0', '120.0,1.0'])
  expect(trendPoints([null])).toEqual([])
})
