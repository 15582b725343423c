import type { Agent } from './workspace.ts'
import type { NewPart } from './demo/build.ts'
import { cardReply } from './demo/cards/lines.ts'
import { requestReply } from './demo/requests/index.ts'
import { workflowReply } from './demo/workflows/proposals.ts'
import { diagramReply, codeReply, longReply, plainReplies, rightToLeftReply, tableReply } from './demo/reply-texts.ts'

/** What an agent does about one message, step by step. */
export type Step =
  | { readonly do: 'think'; readonly title: string; readonly ms: number }
  | {
      readonly do: 'tool'
      readonly label: string
      readonly detail?: string
      readonly ms: number
      readonly error?: string
      readonly app?: string
      readonly appName?: string
    }
  | { readonly do: 'say'; readonly text: string }
  | { readonly do: 'post'; readonly parts: readonly NewPart[] }
  /** Shows a page of the service beside the conversation. */
  | { readonly do: 'browse'; readonly path: string }
  /** Asks the person for a tab of their own browser, and says what is in it. */
  | { readonly do: 'look' }
  | { readonly do: 'fail'; readonly error: string }

const toolSteps: readonly Step[] = [
  { do: 'tool', label: 'Search memory', detail: 'booking, phones', ms: 500 },
  { do: 'tool', label: 'Read file', detail: 'src/checkout/fares.ts', ms: 350 },
  { do: 'tool', label: 'Read file', detail: 'src/checkout/timetable.ts', ms: 350 },
  { do: 'tool', label: 'Run command', detail: 'npm test -- checkout', ms: 1200 },
]

interface Recipe {
  readonly when: RegExp
  readonly steps: readonly Step[]
}

/** A word in the message asks for a kind of reply, so that every kind can be had at will. */
const recipes: readonly Recipe[] = [
  {
    when: /\bfail\b/i,
    steps: [
      { do: 'think', title: 'Opening the booking system', ms: 400 },
      { do: 'tool', label: 'Run command', detail: 'ssh harbour', ms: 500, error: 'Connection refused' },
      { do: 'fail', error: 'The model provider is overloaded. Try again in a few minutes.' },
    ],
  },
  {
    when: /\btable\b/i,
    steps: [
      { do: 'tool', label: 'Use app', detail: 'stripe list refunds', app: 'stripe', appName: 'Stripe', ms: 700 },
      { do: 'say', text: tableReply },
    ],
  },
  {
    when: /\b(?:diagram|chart|draw)\b/i,
    steps: [
      { do: 'think', title: 'Drawing the booking flow', ms: 600 },
      { do: 'say', text: diagramReply },
    ],
  },
  {
    when: /\bmy (?:own |open )?(?:browser|tab)\b/i,
    steps: [{ do: 'think', title: 'Asking for your tab', ms: 300 }, { do: 'look' }],
  },
  {
    when: /\b(?:web ?page|browser|website)\b/i,
    steps: [
      { do: 'think', title: 'Publishing the page', ms: 400 },
      { do: 'browse', path: '/tern/artefacts/harbour-fees' },
      { do: 'say', text: 'The harbour fees are on a page now. It stands beside our conversation.' },
    ],
  },
  {
    when: /\b(?:code|test|fix)\b/i,
    steps: [{ do: 'think', title: 'Reading the checkout', ms: 500 }, ...toolSteps, { do: 'say', text: codeReply }],
  },
  {
    when: /\b(?:long|everything|report)\b/i,
    steps: [
      { do: 'think', title: 'Collecting the week', ms: 500 },
      { do: 'tool', label: 'Search web', detail: 'Baltic ferry fares June', ms: 800 },
      { do: 'say', text: longReply },
    ],
  },
  { when: /[\u0590-\u06FF]/, steps: [{ do: 'say', text: rightToLeftReply }] },
]

export function stepsFor(agent: Agent, asked: string): readonly Step[] {
  if (/\bcards?\b/i.test(asked)) {
    return [
      { do: 'think', title: 'Reading the numbers', ms: 500 },
      { do: 'post', parts: cardReply(asked) },
    ]
  }
  const requests = requestReply(asked)
  if (requests) return [{ do: 'post', parts: requests }]
  const workflow = workflowReply(agent, asked)
  if (workflow)
    return [
      { do: 'think', title: 'Writing the workflow', ms: 500 },
      { do: 'post', parts: workflow },
    ]
  const recipe = recipes.find(({ when }) => when.test(asked))
  if (recipe) return recipe.steps
  const text = plainReplies[(asked.length + agent.name.length) % plainReplies.length]!
  return [
    { do: 'think', title: 'Thinking it through', ms: 400 },
    { do: 'tool', label: 'Search memory', detail: asked.slice(0, 60).trim() || 'files', ms: 450 },
    { do: 'say', text: text.replaceAll('{asked}', asked.split('\n', 1)[0]!.slice(0, 80).trim()) },
  ]
}
