import { type DemoRequest, minutesAgo } from './request.ts'

const bookings = (minutes: number, path = 'bookings') => ({
  tool: 'Supabase',
  path,
  url: `https://supabase.com/dashboard/project/tern/editor/${path}`,
  read_at: minutesAgo(minutes),
})

const sailing = (guest: string, id: string, more = {}) => ({
  id,
  title: guest,
  url: `https://supabase.com/dashboard/project/tern/editor/bookings/${id}`,
  changes: [{ field: 'Sailing', before: '1:30 PM', after: '4:00 PM' }],
  ...more,
})

const reviewFields = [
  { key: 'title', label: 'Review', type: 'text' },
  { key: 'stars', label: 'Stars', type: 'number', min: 1, max: 5 },
  { key: 'reply', label: 'Reply', type: 'longtext', required: true, max_length: 240 },
]

export const writes = (): Record<string, DemoRequest> => ({
  changes: {
    kind: 'changes',
    summary: 'Move the guests of the cancelled 1:30 PM sailing',
    capabilities: { can_always_allow: true },
    payload: {
      title: 'Guests of the cancelled 1:30 PM sailing',
      description: '',
      changes: {
        kind: 'changes',
        source: bookings(4),
        heading: 'Guests of the cancelled 1:30 PM sailing',
        inference: [{ text: 'Next with room', evidence: 'The 4:00 PM sailing has 61 free places.' }],
        noun: { one: 'guest', many: 'guests' },
        verb: 'Move',
        untouched: 'Cabins and meals stay as they are.',
        apply: {
          id: 'move',
          label: 'Move {n} {noun}',
          kind: 'write',
          tool: 'bookings.update',
          as: 'Front Desk',
        },
        items: [
          sailing('Mats Berg', 'TN-48911'),
          sailing('Lena Voss', 'TN-48874'),
          sailing('Aino Salo', 'TN-48890', { flag: { text: 'Has a dog', tone: 'warn' } }),
          sailing('Jonas Beck', 'TN-48867', { included: false, flag: { text: 'Wants a refund', tone: 'info' } }),
        ],
      },
    },
  },
  delete: {
    kind: 'changes',
    summary: 'Delete the test bookings from before the season',
    capabilities: { can_always_allow: true },
    payload: {
      title: 'Test bookings from before the season',
      description: '',
      changes: {
        kind: 'changes',
        source: bookings(9),
        heading: 'Test bookings from before the season',
        noun: { one: 'statement', many: 'statements' },
        verb: 'Delete',
        apply: {
          id: 'delete',
          label: 'Delete test bookings',
          kind: 'write',
          tool: 'sql.execute',
          as: 'Ledger',
        },
        items: [
          {
            id: 'statement-1',
            title: 'Delete test bookings',
            statement: {
              language: 'sql',
              text: "delete from bookings\nwhere guest = 'Test' and day < '2026-05-01'",
              effect: 'Removes 38 bookings.',
            },
            irreversible: { what_is_lost: 'the bookings and their notes' },
          },
        ],
      },
    },
  },
  fares: {
    kind: 'changes',
    summary: 'Lower eight fares',
    payload: {
      title: 'Lower fares for slow evenings',
      description: '',
      changes: {
        kind: 'changes',
        source: bookings(20, 'fares'),
        heading: 'Lower fares for slow evenings',
        subheading: 'Monday to Thursday, from June 12.',
        noun: { one: 'fare', many: 'fares' },
        verb: 'Change',
        apply: { id: 'apply', label: 'Change {n} {noun}', kind: 'write', tool: 'fares.update', as: 'Pricing Watch' },
        items: [
          'Kiel to Gothenburg',
          'Gothenburg to Kiel',
          'Rostock to Trelleborg',
          'Trelleborg to Rostock',
          'Ystad to Gdynia',
          'Old test route',
        ].map((title, index) => ({
          id: `fare-${index + 1}`,
          title,
          changes: [
            {
              field: 'Car and driver',
              type: 'number',
              unit: { kind: 'currency', code: 'EUR' },
              before: 129 + index,
              after: 119.5 + index,
            },
            { field: 'From', type: 'date', before: '2026-06-10', after: '2026-06-12' },
          ],
          ...(index === 5 && { irreversible: { what_is_lost: 'the fare history of the route' }, included: false }),
        })),
      },
    },
  },
  form: {
    kind: 'form',
    summary: 'A mail to the guests who gave up',
    payload: {
      title: 'A mail to the guests who gave up',
      description: '',
      form: {
        kind: 'form',
        mode: 'write',
        source: {
          tool: 'Gmail',
          path: 'Drafts',
          url: 'https://mail.google.com/mail/u/0/#drafts',
          read_at: minutesAgo(7),
        },
        heading: 'A mail to the guests who gave up',
        subheading: '212 people left on Tuesday and Wednesday while the fares loaded.',
        fields: [
          { key: 'subject', label: 'Subject', type: 'text', value: 'Your fare is still here', required: true },
          {
            key: 'message',
            label: 'Message',
            type: 'markdown',
            value:
              'Hello {first name},\n\non Tuesday our fares took too long to load on phones. **That is fixed.** We kept your price until June 20.\n\nFront Desk, Tern Ferries',
          },
          { key: 'discount', label: 'Discount', type: 'number', value: 10, unit: { kind: 'percent' }, min: 0, max: 15 },
          { key: 'until', label: 'Price held until', type: 'date', value: '2026-06-20' },
          {
            key: 'send',
            label: 'Send',
            type: 'choice',
            value: 'tonight',
            options: [
              { value: 'now', label: 'Now' },
              { value: 'tonight', label: 'Tonight' },
              { value: 'tomorrow', label: 'Tomorrow' },
            ],
          },
          {
            key: 'from',
            label: 'Signed by',
            type: 'person',
            value: { person: 'Ada Holm', id: 'ada' },
            options: [
              { value: 'ada', label: 'Ada Holm' },
              { value: 'ines', label: 'Ines Falk' },
            ],
            options_source: { tool: 'directory.search', total: 48 },
          },
          { key: 'tags', label: 'Tags', type: 'labels', value: ['june-fares'] },
          { key: 'count', label: 'Count who opens it', type: 'boolean', value: true },
        ],
        submit: { id: 'send', label: 'Send 212 mails', kind: 'write', tool: 'gmail.send', as: 'Ada Holm' },
      },
    },
  },
  reviews: {
    kind: 'form',
    summary: 'Answers to this week’s reviews',
    payload: {
      title: 'Answers to this week’s reviews',
      description: '',
      form: {
        kind: 'form',
        mode: 'write',
        source: {
          tool: 'Google Reviews',
          path: 'Tern Ferries',
          url: 'https://business.google.com/reviews',
          read_at: minutesAgo(11),
        },
        heading: 'Answers to this week’s reviews',
        noun: { one: 'answer', many: 'answers' },
        fields: reviewFields,
        items: [
          {
            id: 'bus',
            values: {
              title: 'The bus was late',
              stars: 2,
              reply: 'You are right, and we have told the bus company. The next cabin is on us.',
            },
          },
          {
            id: 'breakfast',
            values: { title: 'Lovely breakfast', stars: 5, reply: 'Thank you! The cook has read this out loud.' },
          },
          { id: 'asdf', excluded: true, values: { title: 'asdf', stars: 3, reply: null } },
        ],
        submit: { id: 'post', label: 'Post {n} {noun}', kind: 'write', tool: 'reviews.reply', as: 'Tern Ferries' },
        secondary: [{ id: 'later', label: 'Not now', kind: 'dismiss' }],
      },
    },
  },
  records: {
    kind: 'records',
    summary: 'New errors since release 24.6',
    payload: {
      title: 'New errors since release 24.6',
      description: '',
      records: {
        kind: 'records',
        source: {
          tool: 'Sentry',
          path: 'tern-booking',
          url: 'https://sentry.io/organizations/tern/issues/',
          read_at: minutesAgo(6),
        },
        heading: 'New errors since release 24.6',
        noun: { one: 'error', many: 'errors' },
        layout: 'list',
        order: { by: 'guests', direction: 'desc', description: 'most guests first' },
        fields: [
          { key: 'title', label: 'Error', type: 'text', role: 'title' },
          { key: 'id', label: 'Id', type: 'id', role: 'id' },
          { key: 'guests', label: 'Guests', type: 'number', priority: 1 },
          { key: 'seen', label: 'Last seen', type: 'relative_time', priority: 2 },
        ],
        records: [
          ['Fares time out on slow phones', 'BOOKING-81', 212, 6],
          ['The seat map stays empty', 'BOOKING-84', 37, 12],
          ['Kronor without a rate', 'BOOKING-79', 8, 126],
          ['Ticket prints twice', 'BOOKING-85', 3, 1446],
        ].map(([title, id, guests, minutes]) => ({
          id,
          url: `https://sentry.io/organizations/tern/issues/${id}/`,
          values: { title, id, guests, seen: minutesAgo(Number(minutes)) },
        })),
        select: 'multiple',
        actions: [
          { id: 'sum', label: 'Sum up {noun}', kind: 'ask' },
          { id: 'fix', label: 'Fix {n} {noun}', kind: 'ask', needs_selection: true },
        ],
      },
    },
  },
})
