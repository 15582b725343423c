import { runMessage, runSummary } from '../../workflows/records.ts'
import {
  type Attempt,
  digestOf,
  type SavedWorkflow,
  waitingOf,
  type WorkflowRun,
  workflowsOf,
} from '../../workflows/state.ts'
import type { Agent, Conversation } from '../../workspace.ts'
import { closeTheDay, fuelPrices, harbourDues, refunds, yearEndFolder } from './definitions.ts'
import { leaseReminders } from './proposals.ts'

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

type Steps = Readonly<Record<string, string>>

/** A run that has been, or that has come as far as its steps say. */
function pastRun(
  workflow: SavedWorkflow,
  conversation: Conversation,
  startedAgo: number,
  steps: Steps,
  more: Partial<WorkflowRun> = {},
): WorkflowRun {
  const id = `workflow_run_${workflow.key.replaceAll('-', '_')}_${startedAgo}`
  const attempts = Object.entries(steps)
    .filter(([step, status]) => status !== 'waiting' || workflow.definition.steps.every(({ id: one }) => one !== step))
    .map(([step, status], index): Attempt => ({
      id: `step_${id}_${index}`,
      definition_step_id: step,
      kind: 'command',
      attempt: 1,
      status: status === 'failed' ? 'failed' : 'succeeded',
      started_at: minutesAgo(startedAgo - index * 0.2),
      finished_at: minutesAgo(startedAgo - (index + 1) * 0.2),
      exit_code: status === 'failed' ? 1 : 0,
      output: status === 'failed' ? '' : 'ok',
      ...(status === 'failed' && { error: more.error }),
    }))
  return {
    id,
    workflow,
    conversation,
    hasCard: false,
    source: 'schedule',
    startedAt: minutesAgo(startedAgo),
    digest: digestOf(workflow),
    status: 'succeeded',
    finishedAt: minutesAgo(startedAgo - 1.8),
    note: null,
    error: null,
    spentUsd: 0.184,
    resumeCount: 0,
    checkpoint: null,
    retryStepId: more.status === 'step_failed' ? (attempts.at(-1)?.id ?? null) : null,
    isDismissed: false,
    flow: new Map(Object.entries(steps)),
    approved: new Map(),
    attempts,
    ...more,
  }
}

function addLedgerWorkflows(agent: Agent, main: Conversation): void {
  const { workflows, runs } = workflowsOf(agent)
  const [refund, day, fuel, dues, folder] = [refunds(), closeTheDay(), fuelPrices(), harbourDues(), yearEndFolder()]
  workflows.push(refund, day, fuel, dues, folder)
  const { approval } = refund.definition.steps.find(({ id }) => id === 'review')!
  const review = pastRun(
    refund,
    main,
    11,
    { find_bookings: 'succeeded', match_payments: 'succeeded', review: 'waiting' },
    {
      hasCard: true,
      status: 'needs_approval',
      finishedAt: null,
      checkpoint: { kind: 'approval', ...approval, step: { id: 'review', token: 'pause_1' } },
    },
  )
  const tills = pastRun(
    day,
    main,
    6,
    { count_kiel: 'succeeded', count_gothenburg: 'succeeded', compare: 'waiting' },
    { status: 'blocked', finishedAt: minutesAgo(4), note: 'The till in Kiel is €40 short. Book it as a loss?' },
  )
  const lists = pastRun(
    dues,
    main,
    125,
    { read_lists: 'failed' },
    {
      status: 'failed',
      finishedAt: minutesAgo(124),
      error: 'The port’s price list has moved. I need its new address.',
    },
  )
  const done = Object.fromEntries(refund.definition.steps.slice(0, 6).map(({ id }) => [id, 'succeeded']))
  runs.push(
    tills,
    review,
    lists,
    pastRun(refund, main, 1500, done, { spentUsd: 0.212 }),
    pastRun(
      refund,
      main,
      2950,
      { find_bookings: 'succeeded', match_payments: 'succeeded', review: 'succeeded', pay_refunds: 'failed' },
      { status: 'step_failed', error: 'payments: HTTP 503 from api.bank.example', spentUsd: 0.091 },
    ),
    pastRun(refund, main, 4400, done, { digest: 'sha256-earlier' }),
    ...Array.from({ length: 30 }, (_, index) =>
      pastRun(fuel, main, 4500 + index * 60, { read_prices: 'succeeded' }, { spentUsd: 0.005 }),
    ),
  )
  main.messages.push(runMessage(review))
  Object.assign(waitingOf(main), {
    pending_question: {
      id: 'question_refund_rate',
      questions: [
        {
          id: 'rate',
          question: 'Which rate applies to the May refunds?',
          options: [
            { value: 'booking_day', label: 'Booking day' },
            { value: 'refund_day', label: 'Day of the refund' },
          ],
          multi_select: false,
        },
      ],
      can_answer: true,
    },
    waiting_runs: [runSummary(tills)],
    stopped_runs: [
      { id: `stop_${lists.id}`, run: runSummary(lists), occurred_at: lists.finishedAt!, message: lists.error! },
    ],
  })
}

/** Gives the demo's agents what they do by themselves. */
export function addDemoWorkflows(agents: readonly Agent[]): void {
  for (const agent of agents) {
    const main = agent.conversations.get('main')
    if (main && agent.id === 'agent_ledger') addLedgerWorkflows(agent, main)
    if (agent.id === 'agent_papertrail') workflowsOf(agent).proposals.push(leaseReminders())
  }
}
