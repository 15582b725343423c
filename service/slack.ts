import { z } from 'zod'
import { authorizationUrl } from './authorization-page.ts'
import {
  type Api,
  type Call,
  idempotencyKey,
  json,
  optionalText,
  orletPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
} from './http.ts'
import { agentOf, type Service, userOf } from './service.ts'
import type { Agent } from './workspace.ts'

/** Slack takes a moment until it has checked where its events go. */
const verificationMs = 3000
const channelPageSize = 20

const workspace = 'Tern Ferries'

const slackChannels = [
  'general',
  'releases',
  'finance',
  'guests',
  'crew',
  'harbour',
  ...['booking', 'fares', 'timetable', 'website', 'support', 'design'].flatMap((team) =>
    ['', '-alerts', '-standup', '-help', '-archive'].map((end) => `team-${team}${end}`),
  ),
].map((name, index) => ({
  id: `C${String(index + 1).padStart(4, '0')}`,
  name,
  is_member: index < 2,
  is_private: name === 'finance' || name.endsWith('-standup'),
  is_slack_connect: name === 'harbour',
}))

interface SlackState {
  version: number
  isPrepared: boolean
  configuredAt: number | null
  replyPlaces: string[]
  published: Map<string, { enabled: boolean; allow_slack_connect: boolean }>
  handle: string
  emoji: string
  account: { name: string; workspace: string } | null
  mode: 'bot' | 'you' | null
  confirms: boolean
  showsSentUsing: boolean
}

const states = new WeakMap<Agent, SlackState>()

const stateOf = (agent: Agent): SlackState =>
  states.get(agent) ??
  states
    .set(agent, {
      version: 1,
      isPrepared: false,
      configuredAt: null,
      replyPlaces: ['direct_messages', 'public_channels'],
      published: new Map(),
      handle: agent.slug,
      emoji: ':robot_face:',
      account: null,
      mode: null,
      confirms: true,
      showsSentUsing: true,
    })
    .get(agent)!

const places = ['direct_messages', 'public_channels', 'private_channels', 'all_channels'] as const

/** How people reach the agent in Slack. */
export function slackRecord(agent: Agent, c: Call) {
  const state = stateOf(agent)
  const isConfigured = state.configuredAt !== null
  const isConnected = isConfigured && Date.now() - state.configuredAt! >= verificationMs
  const { canManage } = agent
  return {
    available: true,
    account_connected: true,
    connect_url: new URL('/api/slack/install', c.req.url).href,
    workspace_name: workspace,
    disabled_reason: null,
    handle: state.handle,
    icon_emoji: state.emoji,
    mention_id: isConfigured ? `U${agent.id.length}TERN` : null,
    reply_places: state.replyPlaces,
    reply_place_choices: places,
    can_change_reply_places: canManage,
    channel_setup_available: isConnected,
    can_publish: canManage,
    can_edit_handle: canManage,
    can_manage: canManage,
    channels: [...state.published].map(([id, options]) => ({
      id,
      name: slackChannels.find((channel) => channel.id === id)?.name ?? null,
      ...options,
    })),
    app: {
      prepared: state.isPrepared,
      configured: isConfigured,
      connected: isConnected,
      version: state.version,
      can_configure: canManage,
      can_disconnect: canManage && isConfigured,
      setup_url: state.isPrepared ? 'https://api.slack.com/apps?new_app=1' : null,
      settings_url: state.isPrepared ? 'https://api.slack.com/apps/A0TERN/' : null,
      event_url: state.isPrepared ? new URL(`/api/slack/events/${agent.id}`, c.req.url).href : null,
      character_url: null,
      bot_name: isConfigured ? agent.name : null,
    },
    as_you: {
      account: state.account,
      can_manage: canManage,
      owner_name: 'Ada Holm',
      available: true,
      mode: state.mode,
      posting: state.mode === 'you',
      confirm_before_sending: state.confirms,
      show_sent_using: state.showsSentUsing,
    },
  }
}

export function addSlackRoutes(api: Api, service: Service): void {
  const managed = (c: Call) => {
    const agent = agentOf(service, c)
    if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
    return { agent, state: stateOf(agent) }
  }

  api.post(`${orletPath}/slack/as_you`, async (c) => {
    const body = await readBody(c, {
      action: z.enum(['connect', 'disconnect']).optional(),
      callback: optionalText,
      mode: z.enum(['bot', 'you']).optional(),
      confirm_before_sending: z.boolean().optional(),
      show_sent_using: z.boolean().optional(),
    })
    const { state } = managed(c)
    const user = userOf(service, c)
    if (body.action === 'connect') {
      const redirect = authorizationUrl(service, c, {
        title: 'Let Quillmar post in Slack as you?',
        finish(isAllowed) {
          if (!isAllowed) return
          state.account = { name: user.name, workspace }
          state.mode = 'you'
        },
      })
      return json({ redirect_url: redirect })
    }
    if (body.action === 'disconnect') state.account = null
    if (body.mode) state.mode = body.mode
    state.confirms = body.confirm_before_sending ?? state.confirms
    state.showsSentUsing = body.show_sent_using ?? state.showsSentUsing
    return json({})
  })

  api.post(`${orletPath}/slack/app`, async (c) => {
    const body = await readBody(c, {
      action: z.enum(['prepare', 'connect', 'disconnect']),
      expected_version: z.number().optional(),
      bot_token: optionalText,
      signing_secret: optionalText,
    })
    const { state } = managed(c)
    if (body.action !== 'prepare' && body.expected_version !== state.version)
      throw new Refusal(409, 'Somebody else changed the Slack app. Check the connection and try again.')
    if (body.action === 'connect') {
      const errors = {
        ...(!body.bot_token?.startsWith('xoxb-') && { bot_token: ['must begin with xoxb-'] }),
        ...((body.signing_secret?.length ?? 0) < 8 && { signing_secret: ['is too short'] }),
      }
      if (Object.keys(errors).length > 0) throw new Refusal(422, 'Slack did not accept these credentials.', { errors })
    }
    state.version += 1
    state.isPrepared = true
    if (body.action !== 'prepare') state.configuredAt = body.action === 'connect' ? Date.now() : null
    const messages = {
      prepare: 'The Slack app is ready to install.',
      connect: 'The bot is connected. Slack still has to check its events.',
      disconnect: 'The bot is disconnected.',
    }
    return json({ message: messages[body.action] })
  })

  /** Only successes are remembered. */
  const done = new Map<string, string>()
  api.post(`${orletPath}/slack`, async (c) => {
    const key = idempotencyKey(c)
    const body = await readBody(c, {
      action: z.enum(['reply_places', 'connect', 'disconnect', 'slack_connect']),
      reply_places: z.array(z.enum(places)).optional(),
      channel: optionalText,
      handle: optionalText,
      icon_emoji: optionalText,
      allow_slack_connect: z.boolean().optional(),
    })
    const { state } = managed(c)
    const known = done.get(key)
    if (known) return json({ message: known })
    const answer = (message: string) => {
      done.set(key, message)
      return json({ message })
    }
    if (body.action === 'reply_places') {
      state.replyPlaces = body.reply_places ?? []
      return answer('Reply places saved.')
    }
    const channel = slackChannels.find(({ id }) => id === body.channel)
    if (!channel) throw new Refusal(422, 'The channel does not exist.', { errors: { channel: ['does not exist'] } })
    if (body.action === 'connect' && !/^:[^:\s]+:$/.test(body.icon_emoji ?? ''))
      throw new Refusal(422, 'The channel could not be published.', {
        errors: { icon_emoji: ['must look like :robot_face:'] },
      })
    const before = state.published.get(channel.id)
    if (body.action === 'disconnect') state.published.set(channel.id, { enabled: false, allow_slack_connect: false })
    else
      state.published.set(channel.id, {
        enabled: body.action === 'connect' || (before?.enabled ?? false),
        allow_slack_connect: body.allow_slack_connect ?? false,
      })
    if (body.action === 'connect') {
      state.emoji = body.icon_emoji!
      state.handle = body.handle ?? state.handle
      return answer(`Published in #${channel.name}.`)
    }
    return answer(body.action === 'disconnect' ? `Disconnected from #${channel.name}.` : 'Saved.')
  })

  api.get(`${orletPath}/slack/channels`, (c) => {
    const query = readQuery(c, {
      q: optionalText,
      cursor: optionalText,
      refresh: optionalText,
      kind: z.enum(['public', 'private']).optional(),
    })
    const { published } = stateOf(agentOf(service, c))
    const search = (query.q ?? '').replace(/^#/, '').toLowerCase()
    const found = slackChannels.filter(
      ({ name, is_private }) => name.includes(search) && (!query.kind || is_private === (query.kind === 'private')),
    )
    const { items, next } = pageOf(found, query.cursor, channelPageSize)
    return json({
      channels: items.map((channel) => ({ ...channel, published: published.get(channel.id)?.enabled ?? false })),
      next_cursor: next,
    })
  })
}
