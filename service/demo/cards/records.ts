import type { ListedRecord, RecordsSpec } from '#shared/records/cards/records.ts'
import { day, minutesAgo, shows, source } from './card.ts'

const booking = (
  id: string,
  guest: string,
  sailing: number,
  route: string,
  wait: number | null,
  fare: number,
): ListedRecord => ({
  id,
  url: `https://supabase.example/tern/bookings/${id}`,
  values: {
    id,
    guest: { person: guest },
    sailing: minutesAgo(-sailing * 1440),
    wait,
    fare,
    route,
    phone: { model: 'Android', year: 2019, network: '3G' },
  },
})

const bookings: RecordsSpec = {
  kind: 'records',
  source: source('Supabase', 'bookings'),
  heading: 'Guests who gave up at the fares',
  noun: { one: 'booking', many: 'bookings' },
  layout: 'table',
  fields: [
    { key: 'id', label: 'Booking', type: 'id', role: 'id' },
    { key: 'guest', label: 'Guest', type: 'person' },
    { key: 'sailing', label: 'Sailing', type: 'time' },
    { key: 'wait', label: 'Wait', type: 'number', unit: { kind: 'duration', base: 's' } },
    { key: 'fare', label: 'Fare', type: 'number', unit: { kind: 'currency', code: 'EUR' }, priority: 1 },
    { key: 'route', label: 'Route', type: 'text', priority: 5 },
    { key: 'phone', label: 'Phone', type: 'json', priority: 6 },
  ].map((field) => ({ ...field, sortable: field.type !== 'json' })) as RecordsSpec['fields'],
  records: [
    booking('TN-48911', 'Mats Berg', 10, 'Kiel to Gothenburg', 11.2, 612),
    booking('TN-48874', 'Lena Voss', 2, 'Kiel to Gothenburg', 9.8, 548),
    booking('TN-48902', 'Piotr Zając', 23, 'Gdynia to Karlskrona', null, 431),
    booking('TN-48890', 'Aino Salo', 17, 'Travemünde to Helsinki', 8.1, 396),
    booking('TN-48867', 'Jonas Beck', 4, 'Rostock to Trelleborg', 7.7, 388),
  ],
  order: { by: 'fare', direction: 'desc', description: 'by Fare, descending' },
  truncation: { shown: 5, total: 212, noun: 'bookings', reason: 'These lost the most expensive trips.' },
  evidence: {
    language: 'sql',
    text: "select id, guest, sailing, wait_ms, fare\nfrom bookings\nwhere left_at = 'fares'\norder by fare desc",
    duration_ms: 84,
  },
}

const pullRequest = (
  number: number,
  title: string,
  branch: string,
  review: { status: string; tone: 'good' | 'neutral' | 'warn' | 'bad' },
  author: string,
  [added, removed]: [number, number],
  updated: number,
): ListedRecord => ({
  id: `#${number}`,
  url: `https://github.example/tern/booking/pull/${number}`,
  values: {
    title,
    number: `#${number}`,
    branch,
    review,
    author: { person: author },
    size: { added, removed },
    updated: minutesAgo(updated),
  },
})

const pullRequests: RecordsSpec = {
  kind: 'records',
  source: source('GitHub', 'tern/booking'),
  heading: 'Open work on the fare picker',
  noun: { one: 'pull request', many: 'pull requests' },
  fields: [
    { key: 'title', label: 'Title', type: 'text', role: 'title' },
    { key: 'number', label: 'Number', type: 'id', role: 'id' },
    { key: 'branch', label: 'Branch', type: 'code', role: 'subtitle' },
    { key: 'review', label: 'Review', type: 'status', role: 'status' },
    { key: 'author', label: 'Author', type: 'person', priority: 2 },
    { key: 'size', label: 'Size', type: 'diff_size', priority: 1 },
    { key: 'updated', label: 'Updated', type: 'relative_time', priority: 1 },
  ],
  records: [
    pullRequest(
      412,
      'Ask for one sailing at a time',
      'fix/one-sailing',
      { status: 'Approved', tone: 'good' },
      'Juniper',
      [1230, 990],
      13,
    ),
    {
      ...pullRequest(
        409,
        'Show fares before seat maps',
        'fares-first',
        { status: 'Changes asked', tone: 'warn' },
        'Ravi Lund',
        [318, 96],
        130,
      ),
      changed_since_read: true,
      inference: [{ text: 'Conflicts with #412', evidence: 'Both rewrite loadFares.', tone: 'warn' }],
    },
    pullRequest(
      398,
      'Keep carts for late buses',
      'late-bus',
      { status: 'Waiting', tone: 'neutral' },
      'Ines Falk',
      [41, 12],
      1500,
    ),
    pullRequest(
      387,
      'Swedish words on seats',
      'sv-seats',
      { status: 'Blocked', tone: 'bad' },
      'Ada Holm',
      [204, 188],
      4400,
    ),
  ],
  order: { by: 'updated', direction: 'desc', description: 'newest first' },
}

const issue = (number: number, title: string, state: string, detail?: string): ListedRecord => ({
  id: `BOOK-${number}`,
  url: `https://linear.example/tern/BOOK-${number}`,
  values: {
    title,
    number: `BOOK-${number}`,
    state: { status: state, tone: detail ? 'warn' : 'neutral', ...(detail && { detail }) },
  },
})

const issues: RecordsSpec = {
  kind: 'records',
  source: source('Linear', 'Booking, this month', 25),
  heading: 'What the booking team works on',
  noun: { one: 'issue', many: 'issues' },
  fields: [
    { key: 'title', label: 'Title', type: 'text', role: 'title' },
    { key: 'number', label: 'Number', type: 'id', role: 'id' },
    { key: 'state', label: 'State', type: 'status', role: 'group' },
  ],
  group_order: ['To do', 'In progress', 'Done', 'Dropped'],
  records: [
    issue(412, 'Refund by text message', 'To do'),
    issue(409, 'Dog cabins in the app', 'To do'),
    issue(398, 'Print tickets on board', 'To do'),
    issue(394, 'Larger type for the gate numbers', 'To do'),
    issue(417, 'Fares load in one step', 'In progress', 'At risk'),
    issue(405, 'Seat map for tablets', 'In progress'),
    issue(401, 'Late bus keeps the cart', 'In progress'),
    issue(396, 'Kronor on the receipt', 'Done'),
    issue(391, 'Shorter sign-in code', 'Done'),
  ],
}

const libraryFile = (id: string) =>
  `/api/v1/organizations/org_tern/agents/agent_lighthouse/orlet/library/${id}/download`

const oneIssue: RecordsSpec = {
  kind: 'records',
  source: source('Linear', 'Booking', 20),
  heading: 'Fares load in one step',
  noun: { one: 'issue', many: 'issues' },
  fields: [
    { key: 'title', label: 'Title', type: 'text', role: 'title' },
    { key: 'number', label: 'Number', type: 'id', role: 'id' },
    { key: 'state', label: 'State', type: 'status', role: 'status' },
    { key: 'text', label: 'Description', type: 'longtext' },
    { key: 'owner', label: 'Owner', type: 'person' },
    { key: 'labels', label: 'Labels', type: 'labels' },
    { key: 'due', label: 'Due', type: 'date' },
    { key: 'progress', label: 'Progress', type: 'progress' },
    { key: 'views', label: 'Views a day', type: 'sparkline' },
    { key: 'branch', label: 'Branch', type: 'url' },
    { key: 'urgent', label: 'Urgent', type: 'boolean' },
  ],
  records: [
    {
      id: 'BOOK-417',
      url: 'https://linear.example/tern/BOOK-417',
      values: {
        title: 'Fares load in one step',
        number: 'BOOK-417',
        state: { status: 'In progress', tone: 'neutral' },
        text: 'Phones ask for the whole season before they show a price. Ask for one sailing.',
        owner: { person: 'Ravi Lund' },
        labels: { labels: [{ name: 'phones' }, { name: 'fares' }] },
        due: day(-1),
        progress: { done: 3, total: 4 },
        views: { values: [41, 46, 39, 52, 74, 88, 91] },
        branch: { url: 'https://github.example/tern/booking/tree/fix/one-sailing?tab=files', text: 'fix/one-sailing' },
        urgent: true,
      },
      signals: [{ text: 'Due tomorrow', tone: 'warn' }],
      inference: [{ text: 'Solved by #412', evidence: 'It removes the call that this issue is about.' }],
      proof: [
        {
          url: libraryFile('file_lighthouse_phone'),
          caption: 'The checkout waits for fares',
          video: libraryFile('file_lighthouse_recording'),
        },
      ],
      related: [
        {
          relation: 'Blocks',
          id: 'BOOK-405',
          title: 'Seat map for tablets',
          url: 'https://linear.example/tern/BOOK-405',
          status: { status: 'In progress', tone: 'neutral' },
        },
      ],
    },
  ],
}

const crew: RecordsSpec = {
  kind: 'records',
  source: source('Google Sheets', 'Crew, week by week', 55),
  heading: 'Who sails when',
  noun: { one: 'shift', many: 'shifts' },
  layout: 'table',
  width: 'full',
  fields: [
    { key: 'name', label: 'Name', type: 'person' },
    { key: 'ship', label: 'Ship', type: 'text' },
    ...['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'].map(
      (label) => ({ key: label, label, type: 'text' }) as const,
    ),
  ],
  records: ['Mats Berg', 'Lena Voss', 'Aino Salo', 'Jonas Beck', 'Ines Falk', 'Piotr Zając'].map((name, row) => ({
    id: name,
    values: {
      name: { person: name },
      ship: ['Tern Star', 'Tern Wind', 'Tern Isle'][row % 3]!,
      ...Object.fromEntries(
        ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'].map((key, column) => [
          key,
          ['Early, bridge', 'Late, deck', 'Off', 'Night, engine'][(row + column) % 4]!,
        ]),
      ),
    },
  })),
}

export const recordLines = [
  shows('212 guests gave up there. These five lost the most expensive trips.', 'Five of 212 lost bookings.', bookings),
  shows('Before you merge: this is what else touches the same code.', 'Four open pull requests.', pullRequests),
  shows('The team has it on its board.', 'Nine issues: four to do, three in progress, two done.', issues),
  shows('This is the one.', 'BOOK-417: Fares load in one step.', oneIssue),
  shows('And the crew is complete.', 'Who sails when, this week.', crew),
]
