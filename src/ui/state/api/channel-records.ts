import { filledText, listOf, number, or, orEmpty, orFalse, type Reader, recordOf, text } from '#shared/readers.ts'
import { unreadableAnswer } from '#shared/service-call.ts'

/* The channels through which people reach an agent, read by the views that show them. */

const orBlank = or(text, '')

export interface EmailChannel {
  /** Absent while it is being set up. */
  readonly address?: string
  readonly can_read_inbox: boolean
}

export const emailChannel = recordOf<EmailChannel>({ can_read_inbox: orFalse }, { address: filledText })

export interface InboxMessage {
  readonly id: string
  readonly subject: string
  readonly direction: string
  readonly spam: boolean
  readonly received_at: string
  readonly from: string
  readonly to: readonly string[]
  readonly delivery?: string
  readonly recipient_tag?: string
  readonly preview?: string
}

export interface EmailInbox {
  readonly messages: readonly InboxMessage[]
  readonly has_more: boolean
}

export const emailInbox: Reader<EmailInbox> = recordOf<EmailInbox>(
  {
    messages: listOf(
      recordOf<InboxMessage>(
        {
          id: filledText,
          subject: orBlank,
          direction: orBlank,
          spam: orFalse,
          received_at: orBlank,
          from: orBlank,
          to: orEmpty(text),
        },
        { delivery: filledText, recipient_tag: filledText, preview: filledText },
      ),
    ),
    has_more: orFalse,
  },
  {},
)

export const emailMessage = recordOf<{ readonly text: string }>({ text: orBlank }, {})

export interface SlackApp {
  readonly prepared: boolean
  readonly configured: boolean
  readonly connected: boolean
  readonly version: number
  readonly can_configure: boolean
  readonly can_disconnect: boolean
  readonly setup_url?: string
  readonly settings_url?: string
  readonly event_url?: string
  readonly character_url?: string
  readonly bot_name?: string
}

export interface SlackAsYou {
  readonly account?: { readonly name: string; readonly workspace?: string }
  readonly can_manage: boolean
  readonly owner_name?: string
  readonly available: boolean
  readonly mode?: string
  readonly posting: boolean
  readonly confirm_before_sending: boolean
  readonly show_sent_using: boolean
}

export interface PublishedSlackChannel {
  readonly id: string
  readonly name?: string
  readonly enabled: boolean
  readonly allow_slack_connect: boolean
}

export interface SlackSettings {
  readonly available: boolean
  readonly account_connected: boolean
  readonly connect_url?: string
  readonly workspace_name?: string
  readonly disabled_reason?: string
  readonly handle: string
  readonly icon_emoji: string
  readonly mention_id?: string
  readonly reply_places: readonly string[]
  readonly reply_place_choices: readonly string[]
  readonly can_change_reply_places: boolean
  readonly channel_setup_available: boolean
  readonly can_publish: boolean
  readonly can_edit_handle: boolean
  readonly can_manage: boolean
  readonly channels: readonly PublishedSlackChannel[]
  readonly app: SlackApp
  /** Absent where nobody may post as themselves. */
  readonly as_you?: SlackAsYou
}

const slackApp = recordOf<SlackApp>(
  {
    prepared: orFalse,
    configured: orFalse,
    connected: orFalse,
    version: or(number, 0),
    can_configure: orFalse,
    can_disconnect: orFalse,
  },
  {
    setup_url: filledText,
    settings_url: filledText,
    event_url: filledText,
    character_url: filledText,
    bot_name: filledText,
  },
)

export const slackSettings = recordOf<SlackSettings>(
  {
    available: orFalse,
    account_connected: orFalse,
    handle: orBlank,
    icon_emoji: orBlank,
    reply_places: orEmpty(text),
    reply_place_choices: orEmpty(text),
    can_change_reply_places: orFalse,
    channel_setup_available: orFalse,
    can_publish: orFalse,
    can_edit_handle: orFalse,
    can_manage: orFalse,
    channels: orEmpty(
      recordOf<PublishedSlackChannel>(
        { id: filledText, enabled: orFalse, allow_slack_connect: orFalse },
        { name: filledText },
      ),
    ),
    app: slackApp,
  },
  {
    connect_url: filledText,
    workspace_name: filledText,
    disabled_reason: filledText,
    mention_id: filledText,
    as_you: recordOf<SlackAsYou>(
      {
        can_manage: orFalse,
        available: orFalse,
        posting: orFalse,
        confirm_before_sending: orFalse,
        show_sent_using: orFalse,
      },
      {
        account: recordOf<NonNullable<SlackAsYou['account']>>({ name: orBlank }, { workspace: filledText }),
        owner_name: filledText,
        mode: filledText,
      },
    ),
  },
)

export interface SlackChannel {
  readonly id: string
  readonly name: string
  readonly is_member: boolean
  readonly is_private: boolean
  readonly is_slack_connect: boolean
  readonly published: boolean
}

export interface SlackChannelsPage {
  readonly channels: readonly SlackChannel[]
  readonly next_cursor?: string
}

export const slackChannelsPage = recordOf<SlackChannelsPage>(
  {
    channels: listOf(
      recordOf<SlackChannel>(
        {
          id: filledText,
          name: orBlank,
          is_member: orFalse,
          is_private: orFalse,
          is_slack_connect: orFalse,
          published: orFalse,
        },
        {},
      ),
    ),
  },
  { next_cursor: filledText },
)

/** What the service says about a change of the Slack set-up. */
export const slackAnswer = recordOf<{ readonly message?: string; readonly redirect_url?: string }>(
  {},
  { message: filledText, redirect_url: filledText },
)

/** For answers whose client leaves the check to the view. */
export function checked<T>(read: Reader<T>, answer: unknown): T {
  const value = read(answer)
  if (value === undefined) throw unreadableAnswer()
  return value
}
