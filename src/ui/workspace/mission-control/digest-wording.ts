import { attentionReasonTexts, type AttentionItem } from './attention.ts'
import type { AttentionDigest } from './digest.ts'

export function joinAgentNames(items: readonly Pick<AttentionItem, 'name'>[]): string {
  const names = items.slice(0, items.length > 3 ? 2 : 3).map(({ name }) => name)
  if (items.length > 3) names.push(`${items.length - 2} more`)
  const last = names.pop() ?? ''
  return names.length > 0 ? `${names.join(', ')} and ${last}` : last
}

/** What is said of one agent and of several, by what they need. Failures come first. */
const verbs: readonly (readonly [reason: string | null, one: string, several: string])[] = [
  [attentionReasonTexts.setup_failed, 'failed setup', 'failed setup'],
  [attentionReasonTexts.run_failed, 'hit an error', 'hit errors'],
  [attentionReasonTexts.approval, 'wants your approval', 'want your approval'],
  [attentionReasonTexts.question, 'has a question for you', 'have questions for you'],
  [attentionReasonTexts.updates, 'has updates', 'have updates'],
  [null, 'replied', 'replied'],
]

const maxSentences = 3

export function needsYouSentences(items: readonly AttentionItem[]): string[] {
  const lineOf = ({ reasons }: AttentionItem) => {
    const found = verbs.findIndex(([reason]) => reason === reasons[0])
    return found < 0 ? verbs.length - 1 : found
  }
  const groups = verbs
    .map(([, one, several], line) => ({ one, several, members: items.filter((item) => lineOf(item) === line) }))
    .filter(({ members }) => members.length > 0)
  const sentences = groups
    .slice(0, maxSentences)
    .map(({ one, several, members }) => `${joinAgentNames(members)} ${members.length === 1 ? one : several}.`)
  const rest = groups.slice(maxSentences).reduce((sum, { members }) => sum + members.length, 0)
  if (rest > 0) sentences.push(rest === 1 ? '1 more needs you.' : `${rest} more need you.`)
  return sentences
}

function othersSentence({ counts: { working, done } }: AttentionDigest): string {
  if (working > 0 && done > 0) return `${working} still working, ${done} finished today.`
  if (working > 0) return working === 1 ? '1 is still working.' : `${working} are still working.`
  return done > 0 ? `${done} finished today.` : ''
}

/** The briefing without a model. */
export function heuristicInboxSummary(digest: AttentionDigest): string {
  const { items, counts } = digest
  if (items.length === 0) return 'No agents yet. Create one to see it here.'
  if (counts.needs_you > 0) {
    const sentences = needsYouSentences(items.filter(({ bucket }) => bucket === 'needs_you'))
    return [...sentences, othersSentence(digest)].filter(Boolean).join(' ')
  }
  const finished = counts.done > 0 ? ` ${counts.done} finished today.` : ''
  if (counts.working > 0) {
    const names = joinAgentNames(items.filter(({ bucket }) => bucket === 'working'))
    return `Nothing needs you. ${names} ${counts.working === 1 ? 'is' : 'are'} working.${finished}`
  }
  if (counts.done > 0)
    return `Nothing needs you. ${counts.done === 1 ? '1 agent' : `${counts.done} agents`} finished today.`
  return 'All quiet. Nothing new in the last 24 hours.'
}
