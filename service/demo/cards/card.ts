import type { DataCardSpec } from '#shared/records/cards/index.ts'
import type { Line } from '../build.ts'

const dayMs = 86_400_000

/** The cards speak of the days before the service was started, so that they never look old. */
export const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()
export const day = (daysAgo: number) => new Date(Date.now() - daysAgo * dayMs).toISOString().slice(0, 10)
export const month = (monthsAgo: number) => {
  const date = new Date()
  date.setUTCDate(1)
  date.setUTCMonth(date.getUTCMonth() - monthsAgo)
  return date.toISOString().slice(0, 7)
}

/** Believable noise, the same at every start. */
export const wave = (index: number, size: number) =>
  Math.round((Math.sin(index * 1.7) * 0.6 + Math.sin(index * 0.61 + 2) * 0.4) * size)

export const source = (tool: string, path: string, readMinutesAgo = 9) => ({
  tool,
  path,
  url: `https://${tool.toLowerCase().replaceAll(' ', '-')}.example/tern/${encodeURIComponent(path)}`,
  read_at: minutesAgo(readMinutesAgo),
})

/** What an agent says, with one card below it. */
export const shows = (text: string, summary: string, spec: DataCardSpec): Line => ({
  after: 1,
  parts: [
    { type: 'text', text },
    { type: 'card', kind: spec.kind, schema_version: 1, summary, spec },
  ],
})
