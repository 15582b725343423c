import type { LibraryFile, Routine, Skill } from '../workspace.ts'

const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString()

export const repositoryChoices = ['booking', 'website', 'timetable', 'harbour-tools'].map((name) => ({
  id: `repo_${name.replace('-', '_')}`,
  name: `tern/${name}`,
  slug: name,
  available: true,
}))

export const defaultSkills = (): Skill[] => [
  {
    name: 'refund-check',
    description: 'Match refunds to bank lines',
    available: true,
    can_configure: true,
    enabled: true,
  },
  { name: 'release-report', description: 'Compare two releases', available: true, can_configure: true, enabled: true },
  { name: 'guest-letter', description: 'Write to guests', available: true, can_configure: true, enabled: false },
  { name: 'memory', description: 'Remember what was decided', available: true, can_configure: false, enabled: true },
]

export const defaultRoutines = (id: string): Routine[] => [
  {
    id: `routine_${id}_morning`,
    name: 'Morning release report',
    managed: false,
    enabled: true,
    schedule_label: 'Every weekday at 07:30',
    description: 'What changed since yesterday, and whether it is healthy',
    next_run_at: daysAgo(-1),
    last_run_at: daysAgo(0.2),
    last_status: 'ok',
    last_error: null,
  },
  {
    id: `routine_${id}_memory`,
    name: 'Tidy memory',
    managed: true,
    enabled: true,
    schedule_label: 'Every night',
    description: null,
    next_run_at: daysAgo(-0.5),
    last_run_at: daysAgo(0.5),
    last_status: 'ok',
    last_error: null,
  },
]

export const defaultLibrary = (id: string): LibraryFile[] => [
  {
    id: `file_${id}_week`,
    name: 'payouts-week-24.csv',
    type: 'text/csv',
    bytes: Buffer.from('booking,paid,refunded\nTN-48213,2480,229.40\nTN-48377,1960,181.30\n'),
    createdAt: daysAgo(1),
  },
  {
    id: `file_${id}_notes`,
    name: 'Checkout notes.md',
    type: 'text/markdown',
    bytes: Buffer.from('# Checkout\n\nPhones load the whole season.\n'),
    createdAt: daysAgo(3),
  },
]
