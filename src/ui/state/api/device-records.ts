import { isObject } from '#shared/checks.ts'
import {
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  oneOf,
  or,
  orEmpty,
  orFalse,
  orNull,
  type Reader,
  recordOf,
  text,
} from '#shared/readers.ts'

/* The organization's computers, what agents may do on them, and the messages that wait for a person there. */

/** Which folders a computer offers as projects. */
export interface ProjectVisibility {
  readonly mode: 'all' | 'selected'
  readonly folders: readonly string[]
  readonly version: number
}

export interface DeliveryPolicy {
  readonly restricted: boolean
  readonly version: number
}

export interface AgentSessionPolicy {
  /** 0: as many as they like. */
  readonly max_agents: number
  /** In the form owner/name. */
  readonly repositories: readonly string[]
  readonly version: number
}

/** The answer to a change has only the id and what changed. */
export interface Device {
  readonly id: string
  readonly name?: string
  readonly platform?: string
  readonly channel?: string
  readonly revoked_at?: string
  readonly connection_status?: string
  readonly connection_checked_at?: string
  /** The same for the whole organization, in one of its records. */
  readonly coding_connection?: { readonly status: string; readonly can_retry: boolean }
  readonly scheduled_check_ins?: boolean
  readonly project_visibility?: ProjectVisibility
  readonly user_browser_access?: string
  readonly control_delivery_policy?: DeliveryPolicy
  readonly control_spawn_policy?: AgentSessionPolicy
}

export interface DevicesPage {
  readonly devices: readonly Device[]
  readonly next_cursor?: string | null
}

export const device = recordOf<Device>(
  { id: filledText },
  {
    name: text,
    platform: text,
    channel: text,
    revoked_at: filledText,
    connection_status: text,
    connection_checked_at: filledText,
    coding_connection: recordOf<NonNullable<Device['coding_connection']>>(
      { status: or(text, ''), can_retry: orFalse },
      {},
    ),
    scheduled_check_ins: flag,
    project_visibility: recordOf<ProjectVisibility>(
      { mode: oneOf('all', 'selected'), folders: listOf(text), version: number },
      {},
    ),
    user_browser_access: text,
    control_delivery_policy: recordOf<DeliveryPolicy>({ restricted: flag, version: number }, {}),
    control_spawn_policy: recordOf<AgentSessionPolicy>(
      { max_agents: number, repositories: listOf(text), version: number },
      {},
    ),
  },
)
export const devicesPage = recordOf<DevicesPage>({ devices: listOf(device) }, { next_cursor: text })

/** What an agent may do on a computer when it works for one member. */
export interface DeviceGrant {
  readonly id: string
  readonly revision: number
  readonly agent_id: string
  readonly agent_name: string | null
  readonly principal_id: string
  readonly principal_name: string | null
  readonly capabilities: readonly string[]
  readonly revoked_at: string | null
  readonly can_edit: boolean
  readonly can_revoke: boolean
}

/** An agent that the person may allow on a computer. */
export interface AgentChoice {
  readonly id: string
  readonly name: string
  readonly principal_id: string
  readonly grant_to_revise?: DeviceGrant
}

export interface DeviceGrantsAnswer {
  readonly grants: readonly DeviceGrant[]
  readonly active_grants: readonly DeviceGrant[]
  readonly agent_choices: readonly AgentChoice[]
  readonly all_agents_access?: boolean
  readonly next_cursor?: string | null
}

export const deviceGrant = recordOf<DeviceGrant>(
  {
    id: filledText,
    revision: number,
    agent_id: or(text, ''),
    agent_name: orNull(filledText),
    principal_id: or(text, ''),
    principal_name: orNull(filledText),
    capabilities: orEmpty(text),
    revoked_at: orNull(filledText),
    can_edit: orFalse,
    can_revoke: orFalse,
  },
  {},
)
export const agentChoice = recordOf<AgentChoice>(
  { id: filledText, name: or(filledText, 'Unavailable agent'), principal_id: filledText },
  { grant_to_revise: deviceGrant },
)
export const deviceGrantsAnswer = recordOf<DeviceGrantsAnswer>(
  { grants: listOf(deviceGrant), active_grants: listOf(deviceGrant), agent_choices: listOf(agentChoice) },
  { all_agents_access: flag, next_cursor: text },
)

/** A message to a coding agent on a computer, which waits until somebody approves it. */
export interface HeldControlMessage {
  readonly id: string
  readonly thread: {
    readonly id: string
    readonly title: string
    readonly provider: string
    readonly device_name: string
  }
  readonly agent_id: string
  readonly agent_name: string
  readonly sender: string | null
  /** Null: it can only be read where it came from. */
  readonly text: string | null
  readonly expires_at: string
}

export interface HeldControlMessagesPage {
  readonly messages: readonly HeldControlMessage[]
  readonly next_cursor?: string | null
}

/** Nobody may approve an empty line in place of a text that could not be shown. */
const withoutOmitted = <T extends { readonly text: string | null }>(read: Reader<T>): Reader<T> => {
  return (value) => {
    const record = read(value)
    return record && isObject(value) && value.text_omitted === true ? { ...record, text: null } : record
  }
}

export const heldControlMessagesPage = recordOf<HeldControlMessagesPage>(
  {
    messages: listOf(
      withoutOmitted(
        recordOf<HeldControlMessage>(
          {
            id: filledText,
            thread: recordOf<HeldControlMessage['thread']>(
              { id: filledText, title: or(text, ''), provider: or(text, ''), device_name: or(text, '') },
              {},
            ),
            agent_id: filledText,
            agent_name: or(text, ''),
            sender: orNull(text),
            text: orNull(text),
            expires_at: or(text, ''),
          },
          {},
        ),
      ),
    ),
  },
  { next_cursor: text },
)

export interface HeldDelivery {
  readonly id: string
  readonly sender: string
  /** Null: it can only be read where it came from. */
  readonly text: string | null
}

export interface FinalReply {
  readonly delivery_id: string
  readonly state: string
  readonly kind: string
  readonly created_at: string
}

export interface RecentDeliveryDecision {
  readonly id: string
  readonly consent_decision: string
}

/** Who may write to one thread of a coding agent on a computer, and what waits there. */
export interface ThreadDeliveryPolicy {
  readonly version: number
  readonly restricted: boolean
  readonly ask_first: boolean
  /** Null follows the thread's own defaults. Absent: the thread has no such setting. */
  readonly reply_with_final_answer?: boolean | null
  readonly final_answers_available: boolean
  readonly allowed_senders: readonly string[]
  readonly held: readonly HeldDelivery[]
  readonly next_cursor: string | null
  readonly final_replies: readonly FinalReply[]
  readonly recent_decisions: readonly RecentDeliveryDecision[]
  readonly computer_restricted: boolean
}

const policyWithoutReplies = recordOf<Omit<ThreadDeliveryPolicy, 'reply_with_final_answer'>>(
  {
    version: number,
    restricted: flag,
    ask_first: flag,
    final_answers_available: orFalse,
    allowed_senders: listOf(text),
    held: listOf(
      withoutOmitted(recordOf<HeldDelivery>({ id: filledText, sender: or(text, ''), text: orNull(text) }, {})),
    ),
    next_cursor: orNull(filledText),
    final_replies: orEmpty(
      recordOf<FinalReply>(
        { delivery_id: filledText, state: or(text, ''), kind: or(text, ''), created_at: or(text, '') },
        {},
      ),
    ),
    recent_decisions: orEmpty(recordOf<RecentDeliveryDecision>({ id: filledText, consent_decision: or(text, '') }, {})),
    computer_restricted: orFalse,
  },
  {},
)

export const threadDeliveryPolicy: Reader<ThreadDeliveryPolicy> = (value) => {
  const policy = policyWithoutReplies(value)
  if (!policy || !isObject(value)) return undefined
  const { reply_with_final_answer: _, ...rest } = policy as ThreadDeliveryPolicy
  const replies = nullOr(flag)(value.reply_with_final_answer)
  return replies === undefined ? rest : { ...rest, reply_with_final_answer: replies }
}

export interface HeldDeliveryReceipt {
  readonly policy: ThreadDeliveryPolicy
  readonly decision_pending: boolean
  readonly recovery_message: string | null
}

export const heldDeliveryReceipt = recordOf<HeldDeliveryReceipt>(
  { policy: threadDeliveryPolicy, decision_pending: flag, recovery_message: orNull(filledText) },
  {},
)
