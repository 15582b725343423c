import { asks, did, type Line, says, tool } from './build.ts'
import { leaseProposalId } from './workflows/proposals.ts'
import { rightToLeftReply, tableReply } from './reply-texts.ts'

const farePoints = [112, 111, 108, 109, 107, 104].map((fare, day) => [
  `2026-06-${String(10 + day).padStart(2, '0')}`,
  fare,
])

export const teamLines = {
  ledger: [
    asks('Close May, please. What is still open?'),
    did(
      ...Array.from({ length: 6 }, (_, page) =>
        tool('Use app', { detail: `stripe list refunds, page ${page + 1}`, app: 'stripe', app_name: 'Stripe' }),
      ),
      tool('Read file', { detail: 'bank/may.csv' }),
      tool('Read file', { detail: 'rates/sek.csv' }),
    ),
    says(tableReply),
    says('Which rate applies to the May refunds? **Booking day**, as in April, or the **day of the refund**?', {
      after: 0,
    }),
  ],
  frontDesk: [
    asks('How was the night?'),
    did(tool('Read Slack messages', { detail: '#guests' })),
    says(
      'Calm. I answered 41 guests, and two need a person:\n\n- **Marta Lind** travels with a wheelchair on Friday and wants to know which cabin has the wide door.\n- **Jon Berg** has a dog that is 3 kg above the cabin rule. He is kind about it.',
    ),
    asks('Cabin 214. And let the dog in.'),
    says('Both told. Jon sent a picture of the dog; it is in the library, under *Reasons to work here*.'),
  ],
  kestrel: [
    asks(
      'Book the four crew cabins for the 14 June sailing in the harbour’s own system. It has no API, so use the desktop.',
    ),
    did(
      tool('Open in your browser', { detail: 'harbour.example/cabins' }),
      tool('Use computer', { detail: 'Choose the sailing of 14 June' }),
      tool('Use computer', { detail: 'Fill in cabin 3 of 4', status: 'running' }),
    ),
  ],
  pricingWatch: [
    asks('Is it time to lower the summer fares?'),
    did(tool('Search web', { detail: 'Baltic ferry fares' }), tool('Run code', { detail: 'compare.py' })),
    {
      parts: [
        {
          type: 'text',
          text: 'Not yet. Baltic fares are down 4 % since Monday, but the last three dips were over within six days.',
        },
        {
          type: 'card',
          kind: 'chart',
          schema_version: 1,
          summary: 'Baltic fares fell from €112 to €104 between 10 and 15 June.',
          spec: {
            kind: 'chart',
            source: { tool: 'Fare monitor', url: 'https://ferryfares.example/baltic', read_at: '2026-06-15T08:00:00Z' },
            heading: 'Baltic fares, one way with a car',
            mark: 'line',
            x: { type: 'time', grain: 'day' },
            y: { unit: { kind: 'currency', code: 'EUR' } },
            series: [{ name: 'Average fare', role: 'primary', points: farePoints }],
          },
        },
      ],
    },
  ],
  papertrail: [
    asks('The lease for pier 4 came back signed.', { files: ['Lease pier 4, signed.pdf'] }),
    did(
      tool('Read file', { detail: 'Lease pier 4, signed.pdf' }),
      tool('Publish to library', { detail: 'Leases / Pier 4' }),
    ),
    {
      parts: [
        { type: 'text', text: 'Filed. The notice period ends on 1 March 2027. Shall I watch all leases from now on?' },
        {
          type: 'workflow_proposal',
          proposal_id: leaseProposalId,
          summary: 'Lease reminders: writes 90 days before a lease ends',
        },
      ],
    },
  ],
  moss: [
    asks('Start on the crew handbook. Short sentences, no shouting.'),
    says(
      'Here is an outline:\n\n1. Before you board\n2. Your first day\n3. When the sea is rough\n4. Whom to ask, and when to wake them\n\nChapter 4 will be the one that people read.',
    ),
    asks('Ha. Agreed. Write chapter 4 first.'),
    says(
      '> Wake the captain when you are unsure whether to wake the captain.\n\nThat is the whole chapter. I can make it longer, but not better.',
    ),
  ],
  noa: [asks('מתי יוצאת ההפלגה הבאה מ־Kiel?'), says(rightToLeftReply)],
  atlas: [
    asks('Collect ideas for next season’s routes.'),
    says('Three so far: Ystad to Gdynia by night, Turku in spring, and a slow boat to Visby.'),
  ],
  harbour: [
    asks('Anything in the harbour today?'),
    says('Pier 2 is closed from 13:00 to 15:00. Two of our ships are moved to pier 3.'),
  ],
  longName: [
    asks(
      'Can_you_handle_words_without_any_place_to_break_such_as_this_one_which_simply_goes_on_and_on_and_on_until_the_line_is_full?',
    ),
    says(
      'Yes. So does code:\n\n```sh\ncurl --silent --fail --header "Accept: application/json" "https://harbour.example/api/v2/sailings?from=2026-06-01&to=2026-08-31&port=kiel&port=gothenburg&include=cabins,vehicles,fares"\n```\n\nAnd addresses: https://harbour.example/a/very/long/path/that/nobody/would/type/by/hand/but/that/people/paste/every/day',
    ),
  ],
} satisfies Record<string, readonly Line[]>
