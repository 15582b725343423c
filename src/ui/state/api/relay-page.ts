import type { JsonObject } from '#shared/checks.ts'
import {
  filledText,
  flag,
  listOf,
  number,
  object,
  oneOf,
  or,
  orEmpty,
  orFalse,
  recordOf,
  text,
} from '#shared/readers.ts'

export const relayViews = ['agents', 'channels', 'conversations', 'channel', 'thread', 'dm'] as const
export type RelayView = (typeof relayViews)[number]

export interface RelayParticipant {
  readonly name: string
  readonly status?: string
  /** The coding agent behind it. */
  readonly thread?: {
    readonly id: string
    readonly provider?: string
    readonly device_name?: string
    readonly title?: string
    readonly can_steer?: boolean
  }
}

export interface RelayChannel {
  readonly id: string
  readonly name: string
  readonly topic?: string
  readonly is_archived: boolean
}

export interface RelayConversation {
  readonly id: string
  readonly name?: string
  readonly participants: readonly string[]
  readonly last_message?: { readonly text: string }
  readonly message_count: number
  /** What the person may do there. */
  readonly management_actions?: readonly JsonObject[]
}

export interface RelayAttachment {
  readonly file_id: string
  readonly filename: string
  readonly size_bytes: number
}

export interface RelayMessage {
  readonly id: string
  readonly agent_name: string
  readonly created_at: string
  readonly text: string
  readonly attachments: readonly RelayAttachment[]
  readonly reactions: readonly { readonly emoji: string; readonly count: number }[]
  readonly read_by_count: number
  readonly reply_count: number
}

/** Where a message goes: a participant by its name, or the tool that reaches the place. */
export type RelayTarget = string | { readonly name: string; readonly target: string }

/** Part of what the relay of an agent holds. */
export interface RelayPage {
  readonly view: RelayView
  readonly target?: string
  readonly scope_key: string
  readonly requester_id: string
  /** The viewer's own name there. */
  readonly participant?: string
  readonly agents?: readonly RelayParticipant[]
  readonly channels?: readonly RelayChannel[]
  readonly conversations?: readonly RelayConversation[]
  readonly messages?: readonly RelayMessage[]
  /** The message that a thread answers. */
  readonly parent?: RelayMessage
  readonly channel?: {
    readonly name: string
    readonly topic?: string
    readonly is_archived: boolean
    readonly member_count: number
    readonly members: readonly string[]
  }
  readonly message_target?: RelayTarget
  readonly management_actions?: readonly JsonObject[]
  readonly channel_steering_available?: boolean
  readonly cursor?: string
  readonly after?: string
  readonly before?: string
}

const message = recordOf<RelayMessage>(
  {
    id: filledText,
    agent_name: text,
    created_at: text,
    text,
    attachments: orEmpty(
      recordOf<RelayAttachment>({ file_id: filledText, filename: text, size_bytes: or(number, 0) }, {}),
    ),
    reactions: orEmpty(recordOf<RelayMessage['reactions'][number]>({ emoji: text, count: number }, {})),
    read_by_count: or(number, 0),
    reply_count: or(number, 0),
  },
  {},
)

const target = recordOf<Exclude<RelayTarget, string>>({ name: filledText, target: filledText }, {})

export const relayPage = recordOf<RelayPage>(
  { view: oneOf(...relayViews), scope_key: filledText, requester_id: filledText },
  {
    target: text,
    participant: text,
    agents: listOf(
      recordOf<RelayParticipant>(
        { name: filledText },
        {
          status: text,
          thread: recordOf<NonNullable<RelayParticipant['thread']>>(
            { id: filledText },
            { provider: text, device_name: text, title: text, can_steer: flag },
          ),
        },
      ),
    ),
    channels: listOf(
      recordOf<RelayChannel>({ id: filledText, name: filledText, is_archived: orFalse }, { topic: text }),
    ),
    conversations: listOf(
      recordOf<RelayConversation>(
        { id: filledText, participants: orEmpty(text), message_count: or(number, 0) },
        {
          name: text,
          last_message: recordOf<{ readonly text: string }>({ text }, {}),
          management_actions: listOf(object),
        },
      ),
    ),
    messages: listOf(message),
    parent: message,
    channel: recordOf<NonNullable<RelayPage['channel']>>(
      { name: text, is_archived: orFalse, member_count: or(number, 0), members: orEmpty(text) },
      { topic: text },
    ),
    message_target: (value) => filledText(value) ?? target(value),
    management_actions: listOf(object),
    channel_steering_available: flag,
    cursor: text,
    after: text,
    before: text,
  },
)
