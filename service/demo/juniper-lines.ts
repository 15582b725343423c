import { readFileSync } from 'node:fs'
import type { Conversation, ThreadDetails } from '../workspace.ts'
import { asks, did, type Line, says, tool } from './build.ts'
import { codeReply, diagramReply, longReply } from './reply-texts.ts'

const picture = (filename: string) => ({
  filename,
  type: 'image/png',
  bytes: readFileSync(new URL(`assets/${filename}`, import.meta.url)),
})

const dayMinutes = 24 * 60

/** A long conversation with everything that a reply can hold. */
export const juniperLines = (): Line[] => [
  asks('You watch our releases from now on. Tell me when something gets slower, and only then.'),
  says(
    'Gladly. I’ll compare every release with the one before it and write to you **only** when a step takes 20 % longer than it did.\n\nI start with tonight’s release.',
  ),
  asks('Can you show me how a booking travels through our systems? I always mix up the last two.', {
    after: dayMinutes,
  }),
  did(tool('Search memory', { detail: 'booking systems' }), tool('Read file', { detail: 'docs/architecture.md' })),
  says(diagramReply, { after: 1 }),
  asks('And the week, in one page?', { after: dayMinutes }),
  did(
    tool('Use app', { detail: 'github list pull requests', app: 'github', app_name: 'GitHub' }),
    tool('Use app', { detail: 'stripe list refunds', app: 'stripe', app_name: 'Stripe' }),
    tool('Search web', { detail: 'Baltic ferry fares June' }),
    tool('Read web page', { detail: 'ferryfares.example/baltic' }),
    { type: 'web_source', url: 'https://ferryfares.example/baltic', title: 'Baltic fares, week 24' },
    {
      type: 'web_source',
      url: 'https://harbour.example/notices',
      preview_url: 'https://app.quillmar.example/sources?token=Harbour-notices',
    },
  ),
  says(longReply, { after: 1 }),
  says(
    'Release 24.6 is healthy on desktop. Phones are not: cart to payment takes **6.5 seconds**, up from 3.5 before Tuesday. I’m looking for the cause.',
    {
      after: dayMinutes,
      images: [picture('checkout-time.png')],
    },
  ),
  asks('My phone waits for fares too. What changed on Tuesday, and what does it cost us?', {
    after: 102,
    images: [picture('phone.png')],
  }),
  did(
    ...['fares.ts', 'timetable.ts', 'cart.ts', 'picker.tsx', 'season.ts'].map((file) =>
      tool('Read file', { detail: `src/checkout/${file}` }),
    ),
    tool('Run command', { detail: 'git log --since=tuesday --stat' }),
    tool('Run command', { detail: 'npm run trace -- --device phone' }),
    tool('Run command', {
      detail: 'npm run trace -- --device desktop',
      status: 'failed',
      error: 'Port 9222 is already in use',
    }),
    tool('Run command', { detail: 'npm run trace -- --device desktop --port 9223' }),
    tool('Search memory', { detail: 'fare picker' }),
  ),
  says(
    `**The new fare picker loads the whole season before it shows a price.** Phones wait 2.9 s longer, and 212 bookings stopped there: about €14,300.

| Step on a phone, median | Before | Now | Change |
| --- | ---: | ---: | ---: |
| Open the cart | 0.8 s | 0.9 s | +0.1 s |
| **Show fares** | **1.1 s** | **4.0 s** | **+2.9 s** |
| Pay | 1.6 s | 1.6 s | 0.0 s |`,
    { after: 3 },
  ),
  asks('Ship the small fix today, please.', { after: 4 }),
  did(tool('Edit file', { detail: 'src/checkout/fares.ts' }), tool('Run command', { detail: 'npm test -- checkout' })),
  says(codeReply, { after: 6 }),
]

interface ThreadSketch {
  readonly id: string
  readonly title: string
  readonly isRunning: boolean
  readonly lines: readonly Line[]
  readonly endedMinutesAgo?: number
  readonly group?: Conversation['group']
  readonly details?: ThreadDetails
}

const sandbox = (repository: string, more = {}) => ({
  kind: 'sandbox',
  repository_name: `tern/${repository}`,
  harness: 'claude',
  ...more,
})

const plainThread = (
  id: string,
  title: string,
  group: Conversation['group'],
  endedMinutesAgo: number,
  details: ThreadDetails = {},
): ThreadSketch => ({
  id: `thread_${id}`,
  title,
  isRunning: false,
  lines: [asks(`${title}, please.`), says('Here is what I found.')],
  endedMinutesAgo,
  group,
  details: { kind: 'thread', ...details },
})

const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()

export const juniperThreads = (): readonly ThreadSketch[] => [
  {
    id: 'thread_time_checkout',
    title: 'Time the checkout on 4G',
    isRunning: true,
    lines: [
      asks('Measure cart to payment on a slow phone, ten times.'),
      did(tool('Run command', { detail: 'npm run trace -- --network 4g', status: 'running' })),
    ],
  },
  {
    id: 'thread_season_calls',
    title: 'Find other season calls',
    isRunning: true,
    details: { execution: sandbox('booking', { branch: 'season-calls', model_label: 'Sonnet 4.5' }) },
    lines: [
      asks('Find every place that asks for a whole season.'),
      did(tool('Run command', { detail: 'grep -rn "season.start" src', status: 'running' })),
    ],
  },
  {
    id: 'thread_abandoned',
    title: 'Count abandoned bookings',
    isRunning: false,
    lines: [asks('How many bookings stopped at the fare step since Tuesday?'), says('212, worth about €14,300.')],
  },
  plainThread('release_window', 'Pick the release window', 'needs', 14, {
    attention: 'Tonight at 23:00, or Monday at 06:00?',
  }),
  plainThread('price_cache', 'Warm the price cache', 'failed', 70, {
    attention: 'The staging database refused the password',
    execution: {
      kind: 'device_folder',
      device_id: 'device_registration_ada_studio',
      device_name: 'ada-studio',
      path: '/home/ada/work/price-cache',
    },
  }),
  plainThread('error_logs', 'Read 90 days of error logs', 'waiting', 26),
  plainThread('picker_test', 'Write the fare picker test', 'done', 44, { execution: sandbox('booking') }),
  plainThread('old_fares', 'Compare last summer’s fares', 'done', 30_000, { older: true }),
  plainThread('old_icons', 'Replace the harbour icons', 'done', 40_000, { older: true }),
  plainThread('licence', 'Renew the map licence', 'done', 300, { snoozedUntil: inDays(1) }),
  plainThread('autumn', 'Plan the autumn sale', 'done', 400, { snoozedUntil: inDays(12) }),
]
