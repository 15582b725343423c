import type { LocalEventContent } from './records.ts'

/** The reply so far: each piece goes on where the last one ended, or begins anew. */
export function localReplyText(events: Iterable<LocalEventContent>): string {
  let reply = ''
  for (const event of events) {
    if (event.kind === 'text') reply = event.replace ? event.text : reply + event.text
  }
  return reply
}
