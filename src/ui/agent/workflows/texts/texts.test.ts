import { expect, test } from 'vitest'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import { conditionText } from '../model/conditions.ts'
import { humanizeStepId, proposalTitle } from '../model/names.ts'
import { modelLabel } from './model-label.ts'
import { costText, formatLimitUsd, formatRunSeconds, formatUsd, runDuration } from './numbers.ts'
import { eventKindLabel, runLimitTexts, runOriginText } from './origins.ts'
import { runCostTexts, runNote, runStatusBadge, runTitle, wakeText } from './run-texts.ts'
import { describeProposalStart, describeSchedule, timeZoneShortName } from './schedule-words.ts'

/** One table: what a function makes of what it is given. */
const cases: [text: string | null, expected: string | null][] = [
  ...[59, 60, 65, 3600, 3660, -5].map((seconds, index): [string, string] => [
    formatRunSeconds(seconds),
    ['59s', '1m', '1m 5s', '1h', '1h 1m', '0s'][index]!,
  ]),
  [formatUsd(0.5), '$0.500'],
  [formatUsd(0.0421), '$0.042'],
  [formatUsd(1), '$1.00'],
  [costText({ spent_usd: 0.5, cost_complete: false }), '$0.500+'],
  [formatLimitUsd(2.5), '$2.50'],
  [formatLimitUsd(3000), '$3000'],
  [formatLimitUsd(1234.5), '$1,234.50'],
  [modelLabel('openai/gpt-5-mini'), 'GPT-5 Mini'],
  [modelLabel('anthropic/claude-sonnet-4-5'), 'Claude Sonnet 4.5'],
  [modelLabel('gpt-4-1'), 'GPT-4.1'],
  [humanizeStepId('open_prs'), 'Open PRs'],
  [humanizeStepId('run-ci'), 'Run CI'],
  [proposalTitle({ path: 'workflows/berth-check.quorrel', name: 'berth-check' }), 'Berth check'],
  [conditionText('$review.approved'), 'you approve'],
  [conditionText('!$review.approved && $a.json.exitCode != 0'), 'Review is declined and A exit code isn’t 0'],
  [conditionText('$check.json.verdict == "needs_work"'), 'Check says “needs work”'],
  [conditionText('$a.approved && $b.approved || $c.approved'), null],
  [conditionText('($a.approved)'), null],
  [eventKindLabel('app.custom.nightly'), 'Custom: nightly'],
  [runOriginText({ source: 'manual' }), 'Started manually'],
  [runOriginText({ source: 'event' }), 'From an event'],
  [
    runOriginText({ source: 'event', started_by: { source: 'sentry', kind: 'error.issue', reference: 'WEB-1' } }),
    'Sentry error issue WEB-1',
  ],
  [
    runOriginText({ source: 'event', started_by: { source: 'github', kind: 'github.pull_request.opened' } }),
    'GitHub pull request opened',
  ],
  [
    runLimitTexts({ daily_limit: 5, run_budget_usd: 2, run_seconds: 900 }).join('; '),
    'at most 5 a day; up to $2, 15m run time per run',
  ],
  [runLimitTexts({ daily_limit: 0, run_budget_usd: 0.5 }).join('; '), 'up to $0.50 per run'],
  ...(
    [
      ['0 9 * * 1-5', 'Every weekday at 9:00'],
      ['30 * * * *', 'Every hour at :30'],
      ['0 18 * * 5', 'Every Friday at 18:00'],
      ['0 9 1 * *', '0 9 1 * *'],
      ['*/5 * * * *', '*/5 * * * *'],
      ['0 9 * *', '0 9 * *'],
    ] as const
  ).map(([expression, words]): [string, string] => [describeSchedule({ type: 'cron', expression }), words]),
  ...[3600, 120, 86_400, 90].map((seconds, index): [string, string] => [
    describeSchedule({ type: 'interval', seconds }),
    ['Every hour', 'Every 2 minutes', 'Every day', 'Every 90 seconds'][index]!,
  ]),
  [timeZoneShortName('Mars/Olympus'), 'Mars/Olympus'],
  [timeZoneShortName('America/Los_Angeles', new Date('2026-01-05')), 'PST'],
  [describeProposalStart({ kind: 'event' }).title, 'On each signal'],
  [describeProposalStart({ kind: 'event', event_kinds: ['vcs.ref.updated'] }).title, 'On each PR ref updated'],
  [
    describeProposalStart({ kind: 'event', source: 'github', event_kinds: ['github.push', 'github.pull_request'] })
      .title,
    'On each GitHub push or pull request',
  ],
  [describeProposalStart({ kind: 'event', source: 'sentry' }).logo, '/integrations/sentry.svg'],
  [describeProposalStart({ kind: 'event', found: false }).detail, 'No longer exists'],
  [runDuration('2026-01-05T10:00:00Z', '2026-01-05T10:01:05.9Z'), '1m 5s'],
  [runDuration('2026-01-05T10:00:00Z', null), null],
]
test.each(cases)('%s', (text, expected) => expect(text).toBe(expected))

const now = Date.parse('2026-01-05T10:00:00Z')

const run = (members: object): WorkflowRun => workflowRun({ id: 'run', status: 'running', ...members })!

test('a run says how it stands', () => {
  expect(runStatusBadge(run({ status: 'failed', needs_you: true })).label).toBe('Needs you')
  expect(runStatusBadge(run({ stalled: true })).label).toBe('Not responding')
  expect(runStatusBadge(run({ status: 'being_reviewed' }))).toEqual({ label: 'Being reviewed', tone: 'neutral' })
  expect(runTitle(run({ action: 'resume' }))).toBe('Resumed workflow')
  expect(runTitle(run({ workflow_path: 'workflows/close-the-day.quorrel' }))).toBe('close-the-day')
  expect(runNote(run({ status: 'failed', note: 'Ask me', error: 'Boom' }))).toEqual({ text: 'Ask me', broken: false })
  expect(runNote(run({ status: 'failed', error: 'Boom' }))).toEqual({ text: 'Boom', broken: true })
  expect(wakeText(run({ status: 'sleeping', wake_at: '2026-01-05T09:00:00Z' }), now)).toBe('Looks again soon')
  expect(wakeText(run({ status: 'sleeping', wake_at: '2026-01-05T10:05:00Z' }), now)).toBe('Looks again in 5 minutes')
  expect(runCostTexts(run({ spent_usd: 0.184, budget_usd: 2, running_seconds: 192, budget_seconds: 600 }))).toEqual([
    '$0.184 of $2.00',
    '3m 12s of 10m run time',
  ])
})
