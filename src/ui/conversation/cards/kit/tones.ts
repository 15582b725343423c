import type { Tone } from '#shared/checks.ts'

export type PillTone = 'red' | 'amber' | 'blue' | 'green' | 'plain'
export type ChipTone = 'neutral' | 'amber' | 'red' | 'blue'

/** Signals and states of a record, as pills. */
export const inferencePillTones: Readonly<Record<Tone, PillTone>> = {
  bad: 'red',
  warn: 'amber',
  info: 'blue',
  good: 'green',
  neutral: 'plain',
}

/** What the agent concluded, as chips. Good news needs no colour there. */
export const inferenceChipTones: Readonly<Record<Tone, ChipTone>> = {
  bad: 'red',
  warn: 'amber',
  info: 'blue',
  good: 'neutral',
  neutral: 'neutral',
}
