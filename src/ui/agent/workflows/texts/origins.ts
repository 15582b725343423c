import type { EventOrigin, ProposalStarts, WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { formatLimitUsd, formatRunSeconds } from './numbers.ts'

const sourceLabels = new Map([
  ['tav', 'Quillmar'],
  ['sentry', 'Sentry'],
  ['planetscale', 'PlanetScale'],
  ['slack', 'Slack'],
])

const eventKindLabels = new Map([
  ['slack.message', 'Slack message'],
  ['deploy.status', 'Deploy status'],
  ['deploy.rollout', 'Deploy rollout'],
  ['runtime.health', 'Runtime health'],
  ['runtime.orphan', 'Runtime orphan'],
  ['log.error', 'Log error'],
  ['metric.threshold', 'Metric threshold'],
  ['alert.fired', 'Alert fired'],
  ['alert.resolved', 'Alert resolved'],
  ['cron.tick', 'Cron digest'],
  ['error.issue', 'Error issue'],
  ['error.issue.resolved', 'Issue resolved'],
  ['db.schema_change', 'Schema change'],
  ['db.branch', 'Database branch'],
  ['db.storage', 'Database storage'],
  ['vcs.ref.updated', 'PR ref updated'],
  ['security.vulnerability', 'Security vulnerability'],
])

const severityLabels = new Map([
  ['info', 'Info and above'],
  ['warning', 'Warning and above'],
  ['error', 'Error and above'],
  ['critical', 'Critical only'],
])

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
/** For the middle of a sentence. Abbreviations such as "PR" stay as they are. */
export const uncapitalized = (text: string): string =>
  /^\p{Lu}{2}/u.test(text) ? text : text.charAt(0).toLowerCase() + text.slice(1)

export const severityLabel = (severity: string): string | null => severityLabels.get(severity) ?? null

export const triggerSourceLabel = (source: string): string => sourceLabels.get(source) ?? capitalized(source)

const customKind = 'app.custom.'

export function eventKindLabel(kind: string): string {
  const label = eventKindLabels.get(kind)
  if (label) return label
  return kind.startsWith(customKind) ? `Custom: ${kind.slice(customKind.length)}` : kind
}

function eventKindWords(kind: string | null | undefined): string {
  if (!kind) return 'event'
  if (!/^(?:github|change)\./.test(kind)) return uncapitalized(eventKindLabel(kind))
  return kind.replace(/^github\./, '').replaceAll(/[._]/g, ' ')
}

/** The event that started a run, such as "Sentry error issue CHECKOUT-12". */
export function eventOriginText({ source, kind, reference }: EventOrigin): string {
  const from = source === 'github' ? 'GitHub' : source && triggerSourceLabel(source)
  return [from, eventKindWords(kind), reference].filter(Boolean).join(' ')
}

export function runOriginText({ source, started_by }: Pick<WorkflowRun, 'source' | 'started_by'>): string {
  if (source === 'schedule') return 'Scheduled'
  if (source === 'chat') return 'From chat'
  if (source === 'manual') return 'Started manually'
  return started_by ? eventOriginText(started_by) : 'From an event'
}

type Limits = Pick<ProposalStarts, 'daily_limit' | 'run_budget_usd' | 'run_seconds'>

/** Zero counts as no limit. */
export function runLimitTexts({ daily_limit, run_budget_usd, run_seconds }: Limits): string[] {
  const perRun = [
    run_budget_usd && formatLimitUsd(run_budget_usd),
    run_seconds && `${formatRunSeconds(run_seconds)} run time`,
  ].filter(Boolean)
  return [
    ...(daily_limit ? [`at most ${daily_limit} a day`] : []),
    ...(perRun.length > 0 ? [`up to ${perRun.join(', ')} per run`] : []),
  ]
}
