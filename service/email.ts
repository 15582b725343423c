import { type Api, json, orletPath, Refusal } from './http.ts'
import { agentOf, type Service } from './service.ts'
import type { Agent } from './workspace.ts'

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

const addressOf = (agent: Agent) => `${agent.slug}@agents.tern.example`

/** How people reach the agent by e-mail. A draft has no address yet. */
export const emailRecord = (agent: Agent) => ({
  ...(agent.status !== 'draft' && { address: addressOf(agent) }),
  can_read_inbox: agent.canManage,
})

const texts: Readonly<Record<string, string>> = {
  mail_1:
    'Hello,\n\nour group of 14 would like to move from the 09:15 to the 13:40 sailing on Saturday. Is there room for two vans?\n\nBest wishes\nMarit Lunde',
  mail_2: 'Hello Marit,\n\nyes: both vans fit on the 13:40. I moved the booking, and the fare stays the same.',
  mail_3: 'You have won a cruise.',
  mail_4: 'The quay will be closed on Sunday from 02:00 to 05:00.',
}

const inboxOf = (agent: Agent) => [
  {
    id: 'mail_2',
    subject: 'Re: Moving our booking to Saturday afternoon',
    direction: 'outbound',
    delivery: 'delivered',
    spam: false,
    received_at: minutesAgo(18),
    from: addressOf(agent),
    to: ['marit@lunde.example'],
    preview: 'Yes: both vans fit on the 13:40.',
  },
  {
    id: 'mail_1',
    subject: 'Moving our booking to Saturday afternoon',
    direction: 'inbound',
    spam: false,
    received_at: minutesAgo(64),
    from: 'Marit Lunde <marit@lunde.example>',
    to: [addressOf(agent)],
    preview: 'Our group of 14 would like to move from the 09:15 to the 13:40 sailing.',
  },
  {
    id: 'mail_3',
    subject: '',
    direction: 'inbound',
    spam: true,
    received_at: minutesAgo(400),
    from: 'prize@win.example',
    to: [addressOf(agent)],
    preview: 'You have won a cruise.',
  },
  {
    id: 'mail_4',
    subject: 'Quay 4 closed on Sunday',
    direction: 'inbound',
    spam: false,
    recipient_tag: 'port',
    received_at: minutesAgo(2000),
    from: 'notices@port.example',
    to: [addressOf(agent)],
    preview: null,
  },
]

export function addEmailRoutes(api: Api, service: Service): void {
  api.get(`${orletPath}/email`, (c) => {
    const agent = agentOf(service, c)
    return json({ messages: inboxOf(agent), has_more: false })
  })
  api.get(`${orletPath}/email/:message`, (c) => {
    agentOf(service, c)
    const body = texts[c.req.param('message')]
    if (body === undefined) throw new Refusal(404, 'This email is no longer kept.')
    return json({ text: body })
  })
}
