import { z } from 'zod'
import { type Api, json, optionalText, orletPath, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, type Service, userOf } from './service.ts'
import { type Agent, newId } from './workspace.ts'

interface RelayMessage {
  readonly id: string
  readonly agent_name: string
  readonly created_at: string
  readonly text: string
  readonly attachments: readonly object[]
  readonly reactions: readonly object[]
  readonly read_by_count: number
  reply_count: number
}

interface Channel {
  readonly id: string
  readonly name: string
  topic: string | null
  is_archived: boolean
}

interface Relay {
  readonly channels: Channel[]
  /** By channel name, conversation id, or the id of the message that was answered. */
  readonly messages: Map<string, RelayMessage[]>
  readonly operations: Map<string, { id: string; state: string; result?: object }>
}

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

const message = (
  agent_name: string,
  written: string,
  minutes: number,
  more: Partial<RelayMessage> = {},
): RelayMessage => ({
  id: newId('relay_message'),
  agent_name,
  created_at: minutesAgo(minutes),
  text: written,
  attachments: [],
  reactions: [],
  read_by_count: 2,
  reply_count: 0,
  ...more,
})

const createRelay = (): Relay => ({
  channels: [
    { id: 'channel_releases', name: 'releases', topic: 'What goes out, and when', is_archived: false },
    { id: 'channel_old', name: 'winter-timetable', topic: null, is_archived: true },
  ],
  messages: new Map([
    [
      'releases',
      [
        message('v2-agent', 'The timetable release is out. Phones load one sailing now.', 40, {
          attachments: [{ file_id: 'notes', filename: 'Crossing notes.txt', size_bytes: 28 }],
          reactions: [{ emoji: '🚢', count: 2 }],
        }),
        message('booking-fix', 'Tests pass on my side.', 32),
      ],
    ],
    ['dm_booking', [message('booking-fix', 'The seat map needs a decision.', 12)]],
  ]),
  operations: new Map(),
})

/** The channels and conversations in which an agent talks with coding agents. */
export function addRelayRoutes(api: Api, service: Service): void {
  const relays = new WeakMap<Agent, Relay>()
  const relayOf = (agent: Agent) => {
    const known = relays.get(agent) ?? createRelay()
    relays.set(agent, known)
    return known
  }

  api.get(`${orletPath}/relay/inspection`, (c) => {
    const query = readQuery(c, {
      view: z.enum(['agents', 'channels', 'conversations', 'channel', 'thread', 'dm']),
      target: optionalText,
      cursor: optionalText,
      after: optionalText,
      before: optionalText,
    })
    const agent = agentOf(service, c)
    const { messages, channels } = relayOf(agent)
    const { view, target = '' } = query
    const listed = messages.get(target) ?? []
    const name = view === 'channel' ? 'message.post' : view === 'thread' ? 'message.reply' : 'quillmar.dm.send'
    return json({
      scope_key: `relay_${agent.id}`,
      requester_id: userOf(service, c).id,
      participant: 'ada',
      view,
      target: query.target ?? null,
      ...(view === 'agents' && {
        agents: [
          { name: 'v2-agent', status: 'online', thread: null },
          ...service.computer.threads
            .filter(({ agentId, relayName }) => agentId === agent.id && relayName)
            .map(({ id, relayName, status, provider, deviceName, title }) => ({
              name: relayName,
              status,
              thread: { id, provider, device_name: deviceName, title, can_steer: true },
            })),
          { name: 'ada', status: 'online', thread: null },
        ],
      }),
      ...(view === 'channels' && {
        channels,
        management_actions: [{ name: 'channel.create', arguments: {} }],
      }),
      ...(view === 'conversations' && {
        management_actions: [{ name: 'message.dm.send_group', arguments: {} }],
        conversations: [
          {
            management_actions: ['quillmar.dm.add_participant', 'quillmar.dm.leave'].map((command) => ({
              name: command,
              arguments: { conversation_id: 'dm_booking' },
            })),
            id: 'dm_booking',
            name: null,
            participants: ['v2-agent', 'booking-fix', 'ada'],
            last_message: { text: messages.get('dm_booking')!.at(-1)!.text },
            message_count: messages.get('dm_booking')!.length,
          },
        ],
      }),
      ...(['channel', 'thread', 'dm'].includes(view) && { messages: listed, message_target: { name, target } }),
      ...(view === 'channel' && {
        management_actions: ['channel.set_topic', 'channel.invite', 'channel.leave', 'channel.archive'].map(
          (command) => ({ name: command, arguments: { channel: target } }),
        ),
        channel: {
          name: target,
          topic: channels.find((channel) => channel.name === target)?.topic,
          is_archived: channels.find((channel) => channel.name === target)?.is_archived ?? false,
          member_count: 3,
          members: ['v2-agent', 'booking-fix', 'ada'],
        },
        channel_steering_available: false,
      }),
      ...(view === 'thread' && { parent: [...messages.values()].flat().find(({ id }) => id === target) ?? null }),
    })
  })

  api.post(`${orletPath}/relay/operations`, async (c) => {
    const body = await readBody(c, {
      requester_id: text,
      key: text,
      name: text,
      arguments: z.record(text, z.unknown()),
    })
    const agent = agentOf(service, c)
    const { messages, operations, channels } = relayOf(agent)
    const earlier = operations.get(body.key)
    if (earlier) return json({ operation: earlier })
    const isCommand = /^(?:channel|agent)\.|^quillmar\.dm\.(?:add|leave)|send_group$/.test(body.name)
    if (isCommand) {
      const { channel: name, topic = null, source_operation_id: source } = body.arguments
      const channel = channels.find((one) => one.name === name)
      if (body.name === 'channel.create')
        channels.push({
          id: newId('channel'),
          name: String(body.arguments.name),
          topic: topic as string | null,
          is_archived: false,
        })
      if (channel && body.name === 'channel.set_topic') channel.topic = topic as string | null
      if (channel && body.name === 'channel.archive') channel.is_archived = true
      if (body.name === 'agent.rename') service.computer.renameParticipant(String(source), String(body.arguments.name))
      const operation = { id: newId('agent_relay_operation'), state: 'completed' }
      operations.set(body.key, operation)
      return json({ operation })
    }
    const { text: written, mode: _, ...rest } = body.arguments
    const [to] = Object.values(rest)
    if (typeof written !== 'string' || typeof to !== 'string') throw new Refusal(422, 'The message is malformed.')
    if (written === 'refuse') throw new Refusal(422, 'This participant takes no messages.')
    const place = to === 'booking-fix' ? 'dm_booking' : to
    messages.set(place, [...(messages.get(place) ?? []), message('ada', written, 0)])
    const operation = { id: newId('agent_relay_operation'), state: written === 'uncertain' ? 'uncertain' : 'completed' }
    operations.set(body.key, operation)
    return json({ operation })
  })

  api.get(`${orletPath}/relay/operations/:operation`, (c) => {
    const operation = [...relayOf(agentOf(service, c)).operations.values()].find(
      ({ id }) => id === c.req.param('operation'),
    )
    if (!operation) throw new Refusal(404, 'The operation does not exist.')
    return json({ operation })
  })
}
