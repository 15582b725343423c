import type { JsonObject } from '#shared/checks.ts'
import {
  anything,
  filledText,
  listOf,
  object,
  oneOf,
  or,
  orEmpty,
  orFalse,
  orNull,
  recordOf,
  text,
} from '#shared/readers.ts'

/** The thread as a member of the agents' relay. */
export interface LocalThreadParticipant {
  readonly name: string
  readonly scope_key: string
  readonly source_operation_id: string
  readonly management_actions: readonly JsonObject[]
  readonly observation_action?: JsonObject
}

/** What may be done with a thread on a person's computer. */
export interface LocalThreadDetail {
  readonly device_id: string
  readonly device_name: string
  readonly provider: string
  readonly native_thread_id: string
  readonly title: string
  readonly can_send: boolean
  readonly can_interrupt: boolean
  readonly can_end: boolean
  readonly relay_disconnected_at: string | null
  readonly task_configured: boolean
  readonly relay_participant?: LocalThreadParticipant
}

export const localThreadDetail = recordOf<LocalThreadDetail>(
  {
    device_id: or(text, ''),
    device_name: or(text, ''),
    provider: or(text, 'codex'),
    native_thread_id: or(text, ''),
    title: or(text, ''),
    can_send: orFalse,
    can_interrupt: orFalse,
    can_end: orFalse,
    relay_disconnected_at: orNull(text),
    task_configured: orFalse,
  },
  {
    relay_participant: recordOf<LocalThreadParticipant>(
      {
        name: filledText,
        scope_key: filledText,
        source_operation_id: filledText,
        management_actions: orEmpty(object),
      },
      { observation_action: object },
    ),
  },
)

export interface LocalThreadMessage {
  readonly id: string
  readonly role: string
  readonly text: string
  readonly turn_id: string | null
  /** Set when another agent sent it. */
  readonly relay?: { readonly sender_name: string; readonly device_name?: string }
}

/** A part of the conversation, as the computer gave it. */
export interface LocalThreadHistory {
  readonly thread: {
    readonly id: string
    readonly provider: string
    readonly name?: string
    readonly can_rename?: boolean
  }
  /** Oldest first. */
  readonly messages: readonly LocalThreadMessage[]
  readonly next_cursor: string | null
  /** The turn that runs. */
  readonly active_turn: string | null
}

const message = recordOf<LocalThreadMessage>(
  { id: filledText, role: or(text, ''), text: or(text, ''), turn_id: orNull(filledText) },
  {
    relay: recordOf<NonNullable<LocalThreadMessage['relay']>>(
      { sender_name: or(text, '') },
      { device_name: filledText },
    ),
  },
)

export const localThreadHistory = recordOf<LocalThreadHistory>(
  {
    thread: recordOf<LocalThreadHistory['thread']>(
      { id: or(text, ''), provider: text },
      { name: filledText, can_rename: orFalse },
    ),
    messages: listOf(message),
    next_cursor: orNull(filledText),
    active_turn: orNull(filledText),
  },
  {},
)

export interface TaskResult {
  readonly id: string
  readonly final: boolean
  readonly created_at: string
  readonly delivery?: { readonly state: string }
  readonly data_expired: boolean
  readonly data: unknown
  readonly metadata?: JsonObject
}

/** What a coding agent has handed in for its task. */
export interface TaskResultsPage {
  readonly state: 'awaiting_result' | 'in_progress' | 'completed'
  readonly results: readonly TaskResult[]
  readonly next_cursor: string | null
}

export const taskResultsPage = recordOf<TaskResultsPage>(
  {
    state: oneOf('awaiting_result', 'in_progress', 'completed'),
    results: listOf(
      recordOf<TaskResult>(
        { id: filledText, final: orFalse, created_at: or(text, ''), data_expired: orFalse, data: anything },
        { delivery: recordOf<{ readonly state: string }>({ state: text }, {}), metadata: object },
      ),
    ),
    next_cursor: orNull(filledText),
  },
  {},
)
