import { isIdText, isSafeCount, type JsonObject, jsonBytes, utf8Length } from '#shared/checks.ts'
import {
  filledText,
  flag,
  listOf,
  object,
  oneOf,
  or,
  orFalse,
  type Reader,
  readWhen,
  recordOf,
  text,
} from '#shared/readers.ts'
import { type ConversationMessage, normalizeMessages } from '#shared/records/message.ts'
import type { ReadCardSpec } from '#shared/records/message-part.ts'

const activityStatuses = ['running', 'completed', 'failed', 'cancelled', 'unknown'] as const
const deviceProviders = ['codex', 'mivet', 'claude'] as const

export interface ConversationRun {
  readonly run_id: string
  readonly status: string
  readonly error?: string | null
  readonly text?: string | null
}

export interface DeviceActivity {
  readonly run_id: string
  readonly tool_call_id: string
  readonly seq: number
  readonly device_id: string
  readonly device_name: string
  readonly provider: (typeof deviceProviders)[number]
  readonly status: (typeof activityStatuses)[number]
  readonly text: string
  readonly truncated: boolean
}

export interface ImageGeneration {
  readonly run_id: string
  readonly tool_call_id: string
  readonly generating: boolean
}

export interface PendingQuestion {
  readonly id: string
  readonly questions: readonly {
    readonly id: string
    readonly question: string
    readonly options?: readonly { readonly value: string; readonly label: string }[]
    readonly multi_select?: boolean
  }[]
  readonly can_answer?: boolean
}

export interface ConversationModel {
  readonly provider?: string
  readonly model?: string
  readonly label?: string
  readonly reasoning?: string | null
  /** `subscription`: a personal plan pays. */
  readonly billing?: string
}

/** Where a thread runs, when not in the agent's own shared computer. */
export interface ThreadExecution {
  readonly kind: string
  readonly repository_name?: string
  readonly harness?: string
  readonly model?: string
  readonly model_label?: string
  readonly device_id?: string
  readonly device_name?: string
  readonly path?: string
  readonly branch?: string
}

export interface ConversationThread {
  readonly execution?: ThreadExecution | null
  readonly title?: string | null
  readonly parent_conversation_id?: string | null
}

export interface StopNotice {
  readonly id: string
  readonly run: JsonObject
  readonly occurred_at: string
  readonly message: string
}

/** One page of a conversation as the service sends it. */
export interface ConversationRecord {
  readonly conversation_id: string
  readonly messages: readonly ConversationMessage[]
  /** Inputs that the service holds. */
  readonly pending_inputs?: readonly ConversationMessage[]
  /** Names the page just before `messages`; null at the start of the conversation. */
  readonly older_cursor?: string | null
  readonly can_send: boolean
  readonly can_queue_input?: boolean
  readonly has_active_run: boolean
  readonly run?: ConversationRun | null
  readonly in_flight_run?: { readonly run_id: string; readonly text?: string | null } | null
  readonly active_run_ids?: readonly string[]
  /** The run of the input that was asked for by its key. */
  readonly input_run_id?: string | null
  readonly thread?: ConversationThread | null
  readonly device_activities?: readonly DeviceActivity[]
  readonly image_generations?: readonly ImageGeneration[]
  readonly pending_question?: PendingQuestion | null
  readonly waiting_runs?: readonly JsonObject[]
  readonly stopped_runs?: readonly StopNotice[]
  readonly requester_membership_id?: string | null
  readonly model?: ConversationModel | null
  readonly default_model?: ConversationModel | null
  readonly supports_browser_context?: boolean
}

export const maxActivities = 16
const maxActivitiesBytes = 262_144
const maxActivityTextBytes = 131_072

const shortText = readWhen((value): value is string => typeof value === 'string' && value !== '' && value.length <= 256)
const idText = readWhen((value) => isIdText(value))

export const imageGeneration = recordOf<ImageGeneration>(
  { run_id: shortText, tool_call_id: shortText, generating: flag },
  {},
)

const everyDeviceActivity = recordOf<DeviceActivity>(
  {
    run_id: idText,
    tool_call_id: idText,
    seq: readWhen(isSafeCount),
    device_id: readWhen(
      (value): value is string => typeof value === 'string' && /^device_registration_[A-Za-z0-9_-]{1,160}$/.test(value),
    ),
    device_name: readWhen((value) => isIdText(value, 1024)),
    provider: oneOf(...deviceProviders),
    status: oneOf(...activityStatuses),
    text: readWhen((value): value is string => typeof value === 'string' && utf8Length(value) <= maxActivityTextBytes),
    truncated: flag,
  },
  {},
)

export const deviceActivity: Reader<DeviceActivity> = (value) => {
  const activity = everyDeviceActivity(value)
  if (!activity) return undefined
  const { run_id, tool_call_id, seq, device_id, device_name, provider, status, text: written, truncated } = activity
  return { run_id, tool_call_id, seq, device_id, device_name, provider, status, text: written, truncated }
}

export const pendingQuestion = recordOf<PendingQuestion>(
  {
    id: text,
    questions: listOf(
      recordOf<PendingQuestion['questions'][number]>(
        { id: text, question: text },
        {
          options: listOf(recordOf<{ value: string; label: string }>({ value: text, label: text }, {})),
          multi_select: flag,
        },
      ),
    ),
  },
  { can_answer: flag },
)

export const conversationRun = recordOf<ConversationRun>({ run_id: text, status: text }, { error: text, text })

const model = recordOf<ConversationModel>(
  {},
  { provider: text, model: text, label: text, reasoning: text, billing: text },
)

export const threadExecution = recordOf<ThreadExecution>(
  { kind: text },
  {
    repository_name: text,
    harness: text,
    model: text,
    model_label: text,
    device_id: text,
    device_name: text,
    path: text,
    branch: text,
  },
)

/** Without its messages a page is refused. `readCardSpec` decides how closely cards are looked at. */
export const conversationRecord = (readCardSpec: ReadCardSpec): Reader<ConversationRecord> => {
  const messages: Reader<ConversationMessage[]> = (value) =>
    Array.isArray(value) ? normalizeMessages(value, readCardSpec) : undefined
  return recordOf<ConversationRecord>(
    {
      conversation_id: filledText,
      messages,
      // The service refuses what it does not want, so only its plain word keeps a person from writing.
      can_send: or(flag, true),
      has_active_run: orFalse,
    },
    {
      pending_inputs: messages,
      older_cursor: text,
      can_queue_input: flag,
      run: conversationRun,
      in_flight_run: recordOf<NonNullable<ConversationRecord['in_flight_run']>>({ run_id: text }, { text }),
      active_run_ids: listOf(text),
      input_run_id: text,
      thread: recordOf<ConversationThread>(
        {},
        { execution: threadExecution, title: text, parent_conversation_id: text },
      ),
      device_activities: (value) =>
        Array.isArray(value) && value.length <= maxActivities && jsonBytes(value) <= maxActivitiesBytes
          ? listOf(deviceActivity)(value)
          : undefined,
      image_generations: (value) =>
        Array.isArray(value) ? listOf(imageGeneration)(value.slice(0, maxActivities)) : undefined,
      pending_question: pendingQuestion,
      waiting_runs: listOf(object),
      stopped_runs: listOf(recordOf<StopNotice>({ id: text, run: object, occurred_at: text, message: text }, {})),
      requester_membership_id: text,
      model,
      default_model: model,
      supports_browser_context: flag,
    },
  )
}
