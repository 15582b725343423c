import { publishDocument, type StoredDocument } from '../workspace.ts'

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

const stormDays = `When the wind passes 20 m/s, the captain decides by {--05:00--}{>>@Ines Falk<<}{++04:30++}{>>@Ines Falk<<} whether we sail. Nobody else cancels a crossing.

## Tell the guests

- [x] Front Desk writes to everyone booked
- [x] The website shows the next free sailing
- [ ] The harbour office gets a call {++before six++}{>>@Ines Falk<<}

## Hot food

Guests who wait {==longer than two hours==}{>>#c-7f3a2b10<<} eat for free. Their boarding pass is the voucher.

## Cabins

Night guests keep their cabin until the ship leaves, even if that is the next afternoon.

> Don’t promise a time you don’t know. Say when you will know more.

## The day after

Ledger pays the refunds in the morning. Above €1,000 it asks Ada first.

Write down what went wrong while you remember it. Moss reads the notes and keeps this page right.
`

const firstDay = `Welcome aboard. You need three things today: a vest, a locker and somebody to ask.

1. Fetch your vest at the crew entrance.
2. Choose a locker; write its number into the [crew list](https://crew.tern.example/lockers).
3. Ask **Front Desk** who sails with you.

## Before the first crossing

- Walk every deck once, from the bow to the stern.
- Find the two lifeboats on your side.
- Read \`storm-days\` until the end.
`

const handbook = `## Seven pages

1. Storm days
2. First day on board
3. Food and allergies
4. Lost things
5. Children
6. Money
7. Who decides what

Short sentences, no shouting.
`

function createDocument(
  slug: string,
  title: string,
  versions: readonly string[],
  more: Partial<StoredDocument> = {},
): StoredDocument {
  const document: StoredDocument = {
    id: `artefact_${slug.replaceAll('-', '_')}`,
    slug,
    title,
    agentId: 'agent_moss',
    canEdit: true,
    versions: [],
    draft: null,
    threads: [],
    ...more,
  }
  for (const content of versions) publishDocument(document, content)
  return document
}

export const createDemoDocuments = (): StoredDocument[] => [
  createDocument('storm-days', 'Storm days', [handbook, firstDay, 'Call the captain.', stormDays], {
    threads: [
      {
        id: 'c-7f3a2b10',
        quote: 'longer than two hours',
        resolved: false,
        comments: [
          {
            id: 'comment_1',
            author: 'Ada Holm',
            author_kind: 'person',
            body: 'Two hours from when? Boarding, or the planned departure?',
            created_at: minutesAgo(12),
          },
          {
            id: 'comment_2',
            author: 'Moss',
            author_kind: 'agent',
            body: 'The planned departure. Shall I write it down?',
            created_at: minutesAgo(11),
          },
        ],
      },
    ],
  }),
  createDocument('first-day', 'First day on board', [firstDay]),
  createDocument('crew-handbook', 'Crew handbook, outline', [`${handbook}\nNot yet.\n`, handbook]),
  createDocument('fares', 'How we set fares', ['Nobody pays more than the price on the board.\n'], {
    agentId: 'agent_pricing_watch',
    canEdit: false,
  }),
]
