import type { WorkflowStep } from './build-steps.ts'
import { conditionText } from './conditions.ts'

/** "Send to @front-desk". Null for steps that write to nobody. */
export function recipientLabel({ kind, recipient }: Pick<WorkflowStep, 'kind' | 'recipient'>): string | null {
  if (kind !== 'ask' && kind !== 'send') return null
  const name = recipient && /^(?:main|@[\w-]+)$/.test(recipient) ? recipient : 'a thread'
  return kind === 'ask' ? `Ask ${name}` : `Send to ${name}`
}

/** What the step is about, else when it runs. */
export function stepDescription({ description, condition, repeat }: WorkflowStep): string | null {
  if (description) return description
  const condense = (text: string, head: string, fallback: string) => {
    const words = conditionText(text)
    return words === null ? fallback : `${head} ${words}`
  }
  const parts = [
    condition && condense(condition, 'Only if', 'Only in some cases'),
    repeat && condense(repeat.until, 'Until', 'Until it’s done'),
  ].filter(Boolean)
  return parts.length > 0 ? parts.join(' · ') : null
}

/** What the card of a step says below its name. */
export const stepSummary = ({ kind, description, prompt }: Pick<WorkflowStep, 'kind' | 'description' | 'prompt'>) =>
  description ?? (kind === 'approval' || kind === 'input' ? prompt : null)
