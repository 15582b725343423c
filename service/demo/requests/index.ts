import { asks, type Line, type NewPart, says } from '../build.ts'
import { accounts } from './accounts.ts'
import { permissions } from './permissions.ts'
import { questions } from './questions.ts'
import type { DemoRequest } from './request.ts'
import { writes } from './writes.ts'

/** By a short name, which is part of the id of each request made from it. */
export const demoRequests = (): Readonly<Record<string, DemoRequest>> => ({
  ...questions,
  ...writes(),
  ...accounts,
  ...permissions,
})

const names = Object.keys(demoRequests())

export function requestPart(name: string, suffix = 'demo'): NewPart {
  const { kind, summary } = demoRequests()[name]!
  return { type: 'interaction', request_id: `request_${name}_${suffix}`, kind, schema_version: 1, summary }
}

/** "ask choice" gives one request, "ask everything" all of them. Null when nothing is asked for. */
export function requestReply(asked: string): NewPart[] | null {
  const wanted = /\bask (?:me )?(?:an? )?([a-z]+)\b/i.exec(asked)?.[1]?.toLowerCase()
  const found = wanted === 'everything' ? names : names.filter((name) => name === wanted)
  const suffix = crypto.randomUUID().slice(0, 8)
  return found.length > 0 ? found.map((name) => requestPart(name, suffix)) : null
}

const ask = (text: string, ...requests: string[]): Line =>
  says('', { parts: [{ type: 'text', text }, ...requests.map((name) => requestPart(name))] })

/** Every kind of request, as it comes up in a day. */
export const requestLines = (): Line[] => [
  asks('You may do a lot here. Ask me before you do what others will notice.'),
  ask('Understood. These are from yesterday.', 'chosen', 'expired'),
  ask('The fix is merged and tested.', 'choice', 'repository'),
  ask('Four answers, and May is closed.', 'fees', 'confirmation', 'crew', 'extras'),
  ask('The 1:30 PM sailing is off. I found room for everyone at 4:00 PM.', 'changes', 'post'),
  ask('Two more writes wait for you.', 'delete', 'fares'),
  ask('This is the mail you asked for, and the answers to the reviews.', 'form', 'reviews'),
  ask('Tuesday brought four new errors.', 'records'),
  ask('To write the crew list, I need some sign-ins.', 'connect', 'retry', 'enable', 'slack'),
  ask('These are the skills I would use for crews.', 'skills'),
  ask('I can try the booking before your guests do.', 'run', 'scan', 'project'),
  ask('And about the team:', 'create', 'archive', 'foreign', 'broken'),
]
