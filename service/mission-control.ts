import { z } from 'zod'
import { cardOf } from './demo/mission-cards.ts'
import { type Api, done, json, orletPath, organizationPath, readBody, readQuery, text } from './http.ts'
import { agentOf, conversationOf, organizationOf, type Service } from './service.ts'

/** What helps a person to see who needs them. */
export function addMissionControlRoutes(api: Api, service: Service): void {
  /** Cards that somebody has asked for before: the first time they are still being written. */
  const written = new Set<string>()

  api.get(`${orletPath}/mission_control_card`, (c) => {
    const agent = agentOf(service, c)
    const conversation = conversationOf(agent, readQuery(c, { conversation_id: text }).conversation_id)
    const key = JSON.stringify([agent.id, conversation.id, conversation.revision])
    if (written.has(key)) return json({ status: 'ready', card: cardOf(agent, conversation) })
    written.add(key)
    return json({ status: 'pending', card: null })
  })

  api.post(`${organizationPath}/agents/mission_control/relevance`, async (c) => {
    const { agent_ids } = await readBody(c, { agent_ids: z.array(text) })
    const asked = organizationOf(service, c).agents.filter(({ id }) => agent_ids.includes(id))
    const verdicts = asked.flatMap(({ id, lastReplyAt, conversations }) => {
      const reply = conversations.get('main')?.messages.findLast((message) => message.role === 'assistant')
      return lastReplyAt ? [{ agent_id: id, at: lastReplyAt, needs_you: !reply?.text.startsWith('Done') }] : []
    })
    return json({ enabled: true, verdicts })
  })

  api.post(`${organizationPath}/agents/mission_control/feedback`, async (c) => {
    await readBody(c, { agent_id: text, at: text, action: z.enum(['opened', 'skipped']) })
    organizationOf(service, c)
    return done()
  })

  api.post(`${organizationPath}/local_agent/responses`, async (c) => {
    organizationOf(service, c)
    const { input } = await readBody(c, {
      model: text,
      stream: z.literal(true),
      store: z.literal(false),
      instructions: text,
      input: z.tuple([z.object({ role: text, content: z.tuple([z.object({ type: text, text })]) })]),
    })
    const briefing = briefingOf(input[0].content[0].text)
    const events = [
      ...(briefing.match(/\S+\s*/g) ?? []).map((delta) => ({ type: 'response.output_text.delta', delta })),
      {
        type: 'response.completed',
        response: { output: [{ type: 'message', content: [{ type: 'output_text', text: briefing }] }] },
      },
    ]
    const stream = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join('')
    return new Response(stream, { headers: { 'Content-Type': 'text/event-stream' } })
  })
}

const inbox = z.object({
  agents: z.array(z.object({ name: text, state: text, reasons: z.array(text), last_message: text.optional() })),
})

/** A model would read the messages; this only repeats how they begin. */
function briefingOf(question: string): string {
  const { agents } = inbox.parse(JSON.parse(question))
  const needing = agents.filter(({ state }) => state === 'needs_you')
  const working = agents.filter(({ state }) => state === 'working').map(({ name }) => name)
  const beginning = (message = '') => message.replaceAll(/[*#|`]/g, '').split(/\n|(?<=[.?!])\s/)[0]
  const sentence = (words: string) => (/[.?!]$/.test(words) ? words : `${words}.`)
  return [
    ...needing
      .slice(0, 3)
      .map(({ name, reasons, last_message }) => sentence(`${name}: ${beginning(last_message) || reasons[0]}`)),
    ...(working.length > 0 ? [`${working.slice(0, 3).join(' and ')} still working.`] : []),
  ].join(' ')
}
