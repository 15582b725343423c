import { humanizeStepId } from './names.ts'

const decision = /^(!?)\$([\w-]+)\.approved$/
const comparison = /^\$([\w-]+)\.json\.(\w+)\s*(==|!=)\s*(?:"([^"]*)"|(true|false|-?\d+(?:\.\d+)?))$/
const statusComparison = /^\$([A-Za-z_][\w-]*)\.json\.status\s*==\s*"([^"]*)"$/

/** The condition in words; null when it says more than a few words can. */
export function conditionText(condition: string): string | null {
  const joinsAll = condition.includes('&&')
  if (/[()]/.test(condition) || (joinsAll && condition.includes('||'))) return null
  const parts = condition.split(joinsAll ? '&&' : '||')
  const texts = parts.map((part) => partText(part.trim(), parts.length === 1))
  return texts.includes(null) ? null : texts.join(joinsAll ? ' and ' : ' or ')
}

function partText(part: string, isOnly: boolean): string | null {
  const decided = decision.exec(part)
  if (decided) {
    const [, isDeclined, name] = decided
    if (isOnly) return isDeclined ? 'you decline' : 'you approve'
    return `${humanizeStepId(name!)} is ${isDeclined ? 'declined' : 'approved'}`
  }
  const compared = comparison.exec(part)
  if (!compared) return null
  const [, name, field, operator, quoted, plain] = compared
  const value = quoted === undefined ? plain : `“${quoted.replaceAll(/[_-]+/g, ' ')}”`
  return `${humanizeStepId(name!)} ${verbOf(field!, operator === '==')} ${value}`
}

function verbOf(field: string, isEqual: boolean): string {
  if (field === 'verdict') return isEqual ? 'says' : 'doesn’t say'
  const words = field === 'exitCode' ? 'exit code' : field.replaceAll(/[_-]+/g, ' ')
  return `${words} ${isEqual ? 'is' : 'isn’t'}`
}

/** For a condition on how another step ended. */
export function statusCondition(condition: string): { readonly source: string; readonly value: string } | null {
  const [, source, value] = statusComparison.exec(condition.trim()) ?? []
  return source === undefined || value === undefined ? null : { source, value }
}

/** The step whose approval the condition asks for, and nothing else. */
export const approvalCondition = (condition: string): string | null =>
  /^\$([\w-]+)\.approved$/.exec(condition.trim())?.[1] ?? null

const statusLabels = new Map([
  ['done', 'If it’s done'],
  ['needs_human', 'If it needs you'],
  ['blocked', 'If it’s blocked'],
  ['failed', 'If it fails'],
  ['skipped', 'If it’s skipped'],
  ['accepted', 'If it’s accepted'],
  ['revision_needed', 'If it needs changes'],
])

export const branchPathLabel = (status: string): string =>
  statusLabels.get(status) ?? `If ${status.replaceAll(/[._-]+/g, ' ')}`
