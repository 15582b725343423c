import { filledText, listOf, oneOf, or, orFalse, orNull, recordOf, text } from '#shared/readers.ts'
import { counted } from '#ui/base/common/counted.ts'
import { formatShortAge } from '#ui/base/common/times.ts'

/** Of the states in which a thread is open, the most urgent first. */
export const threadStateLabels = { needs_you: 'Needs you', working: 'Working', ongoing: 'Waiting' } as const

export type OpenState = keyof typeof threadStateLabels

const states = Object.keys(threadStateLabels) as readonly OpenState[]

export interface ThreadRecord {
  readonly id: string
  readonly title: string
  /** Null once nothing is left to do. */
  readonly state: OpenState | null
  readonly active: boolean
  readonly attention: { readonly text: string } | null
  readonly started_at?: string
  readonly ended_at?: string
  readonly updated_at?: string
  readonly preview?: string
  readonly model?: string
}

export const threadRecords = listOf(
  recordOf<ThreadRecord>(
    {
      id: filledText,
      title: or(filledText, 'Untitled thread'),
      state: orNull(oneOf(...states)),
      active: orFalse,
      attention: orNull(recordOf<{ readonly text: string }>({ text: filledText }, {})),
    },
    { started_at: text, ended_at: text, updated_at: text, preview: text, model: text },
  ),
)

export type OpenThread = ThreadRecord & { readonly state: OpenState }

export const openThreadsOf = (rows: readonly ThreadRecord[]): readonly OpenThread[] =>
  states.flatMap((state) => rows.filter((row): row is OpenThread => row.state === state))

export function threadsSummary(open: readonly OpenThread[]): string {
  const waiting = open.filter(({ state }) => state === 'needs_you').length
  if (waiting > 0) return `${counted(waiting, 'thread needs', 'threads need')} you, ${open.length} open`
  const areRunning = open.every(({ state }) => state === 'working')
  return `${counted(open.length, 'thread')} ${areRunning ? 'running' : 'open'}`
}

/** What the agent's runtime writes for itself into a message, up to its end mark or the end of the text. */
const runtimeBlocks = [
  /<<<BEGIN_OPENCLAW.*?(?:<<<END_OPENCLAW_INTERNAL_CONTEXT>>>|$)/gs,
  /OpenClaw runtime context:.*?(?:End OpenClaw runtime context\.|$)/gs,
]

export const stripRuntimeContext = (preview: string): string =>
  runtimeBlocks.reduce((rest, block) => rest.replace(block, ''), preview).trim()

export function threadWords(row: OpenThread, now: number) {
  const state = threadStateLabels[row.state]
  const model = row.model?.trim() || 'Model unavailable'
  const more = row.state === 'needs_you' ? row.attention?.text : stripRuntimeContext(row.preview ?? '')
  return {
    age: formatShortAge(row.active ? row.started_at : (row.ended_at ?? row.updated_at), now),
    model,
    detail: [state, more].filter(Boolean).join(' · '),
    tooltip: [row.title, model, state].join(' · '),
  }
}
