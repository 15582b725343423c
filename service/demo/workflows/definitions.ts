import type { Definition, Pipeline, SavedWorkflow, Schedule } from '../../workflows/state.ts'

const run = (detail: string, act: Pipeline['act'] = {}): Pipeline => ({
  commands: [{ name: 'sandbox.exec', detail }],
  act,
})
const agent = (detail: string, act: Pipeline['act'] = {}): Pipeline => ({
  commands: [{ name: 'openclaw.agent', detail, model: 'anthropic/claude-sonnet-4-5' }],
  act,
})
const send = (recipient: string, detail: string): Pipeline => ({
  commands: [{ name: 'orlet.send', detail, recipient }],
  act: { ms: 600, usd: 0 },
})

export const schedule = (expression: string): Schedule => ({
  id: 'schedule_primary',
  key: 'primary',
  schedule: { type: 'cron', expression, timezone: 'Europe/Berlin' },
  paused: false,
  version_number: 7,
  revision: 1,
  conversation_id: 'main',
  input: {},
  budgets: { run_budget_usd: 2, run_budget_seconds: 600, budget_usd: null, budget_period: null },
})

export const workflow = (
  key: string,
  name: string,
  definition: Definition,
  more: Partial<SavedWorkflow> = {},
): SavedWorkflow => ({
  key,
  name,
  definition,
  revision: 1,
  pipelines: {},
  schedules: [],
  events: [],
  subscriptions: [],
  ...more,
})

/** Goes through everything that a run can meet: an approval, a question, a step that breaks once. */
export const refunds = (): SavedWorkflow =>
  workflow(
    'refund-cancelled-sailings',
    'Refund cancelled sailings',
    {
      description: 'Pays guests back when a sailing is called off.',
      arguments: {
        sailing: { description: 'the number of the cancelled sailing', default: 'TN 118' },
        dry_run: { description: 'only say what would be paid', default: false },
      },
      steps: [
        { id: 'find_bookings', pipeline: 'bookings', description: 'Lists everyone booked on a cancelled sailing.' },
        {
          id: 'match_payments',
          pipeline: 'openclaw.agent.payments',
          description: 'Finds the payment behind each refund.',
        },
        {
          id: 'review',
          approval: {
            prompt: 'Refund €6,480 to 54 guests?',
            preview:
              'Sailing   TN 118, Kiel to Gothenburg, 10 Jun\nGuests    54 on 31 bookings\nTotal     €6,480.00\nLargest   €412.00, booking TN-51207',
          },
        },
        {
          id: 'choose_account',
          pipeline: 'openclaw.agent.account',
          when: '$review.approved',
          description: 'Decides which account pays.',
        },
        {
          id: 'pay_refunds',
          pipeline: 'pay',
          description: 'Sends each refund to the card that paid.',
        },
        {
          id: 'tell_guests',
          pipeline: 'orlet.send.tell',
          when: '$pay_refunds.json.status == "done"',
          description: 'Says what was refunded and when it arrives.',
        },
        {
          id: 'open_ticket',
          pipeline: 'ticket',
          when: '$pay_refunds.json.status == "failed"',
          description: 'Asks the payment provider what went wrong.',
        },
      ],
    },
    {
      revision: 7,
      pipelines: {
        bookings: run('tern bookings list --cancelled', {
          output: '54 guests on 31 bookings',
          usd: 0.002,
        }),
        'openclaw.agent.payments': agent('Match each booking to its payment, and say which ones have none.', {
          summary: 'Found the payment of all 31 bookings.',
          ms: 2500,
          usd: 0.12,
        }),
        'openclaw.agent.account': agent('Choose the account that pays the refunds.', {
          asks: 'Two accounts can pay this: Operations and Reserve. Which one?',
          summary: 'Operations pays.',
          usd: 0.03,
        }),
        pay: run('tern refunds pay --batch 118', {
          fails: 'payments: HTTP 503 from api.bank.example\n  at payBatch (refunds.ts:88)',
          output: Array.from({ length: 31 }, (_, index) => `paid TN-${51_200 + index}`).join('\n'),
          ms: 2000,
        }),
        'orlet.send.tell': send('@front-desk', 'Your refund is on its way.'),
        ticket: run('tern tickets open --to payments'),
      },
      schedules: [schedule('0 9 * * *')],
      events: [
        {
          id: 'event_sailing_cancelled',
          subscription_key: 'sailing-cancelled',
          daily_limit: 20,
          paused: false,
          version_number: 7,
          revision: 1,
          input: {},
          budgets: {},
        },
      ],
      subscriptions: ['sailing-cancelled', 'storm-warning'],
    },
  )

export const closeTheDay = (): SavedWorkflow =>
  workflow(
    'close-the-day',
    'Close the day',
    {
      description: 'Counts the tills of all ships and books the day.',
      steps: [
        {
          id: 'count_tills',
          parallel: {
            branches: [
              { id: 'count_kiel', pipeline: 'count', description: 'Kiel' },
              { id: 'count_gothenburg', pipeline: 'count', description: 'Gothenburg' },
            ],
          },
        },
        {
          id: 'recount',
          repeat: { max: 3, until: '$compare.json.verdict == "pass"' },
          steps: [{ id: 'compare', pipeline: 'openclaw.agent.compare' }],
        },
        { id: 'book_day', pipeline: 'book' },
      ],
    },
    {
      pipelines: {
        count: run('tern tills count'),
        'openclaw.agent.compare': agent('Compare the tills with the bookings.', {
          asks: 'The till in Kiel is €40 short. Book it as a loss?',
          usd: 0.05,
        }),
        book: run('tern ledger book'),
      },
      schedules: [schedule('30 23 * * *')],
    },
  )

export const fuelPrices = (): SavedWorkflow =>
  workflow(
    'watch-fuel-prices',
    'Watch fuel prices',
    { steps: [{ id: 'read_prices', pipeline: 'read' }] },
    { pipelines: { read: run('tern fuel prices', { output: 'MGO 712.50', usd: 0.005 }) } },
  )

export const harbourDues = (): SavedWorkflow =>
  workflow(
    'harbour-dues',
    'Harbour dues',
    {
      description: 'Reads the ports’ price lists each week.',
      steps: [{ id: 'read_lists', pipeline: 'read' }],
    },
    { pipelines: { read: run('tern harbour dues') } },
  )

export const yearEndFolder = (): SavedWorkflow =>
  workflow(
    'year-end-folder',
    'Year-end folder',
    {
      description: 'Collects what the auditor asks for each January',
      steps: [{ id: 'collect', pipeline: 'openclaw.agent.collect' }],
    },
    { pipelines: { 'openclaw.agent.collect': agent('Collect the documents.') } },
  )
