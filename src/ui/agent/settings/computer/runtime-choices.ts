import type { MachineIntegration, RuntimeSettings } from '#ui/state/api/computer-records.ts'

const profiles = {
  development: { label: 'Browser', description: 'Linux with a browser the agent drives' },
  desktop: { label: 'Full desktop', description: 'Linux desktop the agent can click and type in' },
  macos: { label: 'Mac', description: 'Apple Silicon & computer use' },
  custom: { label: 'Custom image', description: 'Your current Linux environment' },
}
export type RuntimeProfile = keyof typeof profiles

export interface ProfileOption {
  readonly value: RuntimeProfile
  readonly label: string
  readonly description: string
  readonly disabled: boolean
}

/** The kinds of computer to choose from. The current one is always there. */
export function profileOptions({ profile, available_profiles }: RuntimeSettings): ProfileOption[] {
  const isOffered = (value: RuntimeProfile) => available_profiles.includes(value)
  return (Object.keys(profiles) as RuntimeProfile[])
    .filter((value) => value === profile || (isOffered(value) && value !== 'custom'))
    .map((value) => ({ value, ...profiles[value], disabled: value !== 'custom' && !isOffered(value) }))
}

const gigabyte = 1024
export const macMemory = 14 * gigabyte

/** In megabytes, the least first. */
export function memoryChoices(current: number | null): number[] {
  const offered = new Set([4, 8, 16, 32].map((size) => size * gigabyte))
  if (current !== null) offered.add(current)
  return [...offered].sort((a, b) => a - b)
}

export const memoryLabel = (megabytes: number) => `${megabytes / gigabyte} GB`

export function macStatus(state: string | undefined): string {
  switch (state) {
    case 'preparing':
      return 'Preparing the Mac and desktop permissions.'
    case 'failed':
      return 'Mac preparation failed. Start the computer to retry.'
    case 'unavailable':
      return 'Mac is unavailable. Choose Linux or ask an administrator to enable Mac runners.'
    case 'not_started':
      return 'The Mac will be created when work starts.'
    default:
      return 'Mac is ready.'
  }
}

/** The first name that no machine has yet. */
export function newMacName(integrations: readonly MachineIntegration[]): string {
  const taken = new Set(integrations.map(({ name }) => name))
  let name = 'Namespace Mac'
  for (let number = 2; taken.has(name); number++) name = `Namespace Mac ${number}`
  return name
}
