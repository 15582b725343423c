export const plainReplies = [
  'Got it. I checked what we decided last time and it still holds: the summer timetable stays as it is until **14 June**, and nobody is booked on a sailing that moves.\n\nI’ll write to you when the first answer from the harbour office is in.',
  'Done. Three things you may want to know:\n\n1. The change is live for new bookings only.\n2. Two guests asked for a person; I passed them to *Front Desk*.\n3. Nothing else needs you today.',
  'Short answer: yes, and it costs nothing extra. The fare was already paid, so I only moved the seat.\n\nShall I do the same for the other eleven guests on that sailing?',
  'I looked at “{asked}” and compared it with the last four weeks. The numbers are calm: bookings are up 3 %, refunds are flat, and the phone queue is empty.',
]

export const tableReply = `Eight of 326 refunds have no rate yet. They were paid in kronor, and the rate changed between the booking and the refund.

| Booking | Sailing | Paid | Booking day | Refund day |
| --- | --- | ---: | ---: | ---: |
| TN-48213 | Kiel to Gothenburg | SEK 2,480 | €216.70 | €229.40 |
| TN-48377 | Kiel to Gothenburg | SEK 1,960 | €171.30 | €181.30 |
| TN-48402 | Rostock to Trelleborg | SEK 1,120 | €97.90 | €103.60 |
| TN-48455 | Kiel to Gothenburg | SEK 3,310 | €289.20 | €306.20 |

With the rate of the refund day the difference is **€96.40** for all eight.`

export const diagramReply = `This is the way of a booking since Tuesday. The slow step is the one in the middle.

\`\`\`mermaid
flowchart LR
  A[Open the cart] --> B{Phone?}
  B -- yes --> C[Load the whole season]
  B -- no --> D[Load one sailing]
  C --> E[Show fares]
  D --> E
  E --> F[Pay]
\`\`\`

Asking for one sailing on phones too would remove the detour.`

export const codeReply = `Found it. The fare picker asks for the whole season and then throws all but one sailing away:

\`\`\`ts
export async function loadFares(sailing: Sailing): Promise<Fare[]> {
  const season = await timetable.read({ from: sailing.season.start, to: sailing.season.end })
  return season.filter((fare) => fare.sailingId === sailing.id)
}
\`\`\`

Four lines are enough:

\`\`\`diff
-  const season = await timetable.read({ from: sailing.season.start, to: sailing.season.end })
-  return season.filter((fare) => fare.sailingId === sailing.id)
+  return timetable.read({ sailing: sailing.id })
\`\`\`

The test \`a phone asks for one sailing\` fails before the change and passes after it. I have **not** merged anything yet.`

const week = [
  [
    'Monday',
    'The new fare picker went out at 09:10. Desktop stayed at 1.1 s, phones rose from 3.5 s to 6.5 s within the hour. Nobody wrote in, because the page does load in the end; people simply left.',
  ],
  [
    'Tuesday',
    'Front Desk answered 41 guests. Two asked for a person: one about a wheelchair place, one about a dog that is larger than the cabin rules allow.',
  ],
  [
    'Wednesday',
    'Ledger matched 318 of 326 refunds to the bank. The other eight wait for an exchange rate, which is a question of policy and not of arithmetic.',
  ],
  [
    'Thursday',
    'The lease for pier 4 was signed. Papertrail filed it, set a reminder for the notice period, and found that the insurance certificate runs out eleven days earlier.',
  ],
  [
    'Friday',
    'Baltic fares are down 4 % since Monday. Pricing Watch suggests to wait: the last three dips were over within six days.',
  ],
]

export const longReply = `## The week at Tern

${week.map(([day, text]) => `### ${day}\n\n${text}\n\n- What changed: see the thread of the day\n- What it cost: within the plan\n`).join('\n')}
> Nothing here is urgent. The one thing worth your time is the fare picker on phones.

Next week I would look at:

1. the fix for phones, which is ready to merge
2. the exchange rate for the eight refunds
3. the certificate for pier 4, before \`2027-03-01\``

export const rightToLeftReply = `בטח. ההפלגה של יום שלישי יוצאת ב־08:30 מ־Kiel, ויש עדיין 14 מקומות פנויים.

1. כרטיס רגיל: ‎€42
2. כרטיס עם רכב: ‎€118

להזמין לך מקום?`
