import { isBoundedList, isObject, isSafeCount } from '#shared/checks.ts'
import {
  either,
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  object,
  oneOf,
  present,
  type Reader,
  readWhen,
  recordOf,
  text,
} from '#shared/readers.ts'

/*
 * What the host of the Local agents answers, as the page and the core read it. An answer comes from another program, so
 * whoever uses one passes it through its reader first.
 */

export const localRuntimeKinds = ['codex', 'claude', 'openclaw'] as const
export type LocalRuntimeKind = (typeof localRuntimeKinds)[number]

/** What runs an agent, or one conversation of it. */
export interface LocalRuntime {
  readonly kind: LocalRuntimeKind
  /** Absent or empty: the runtime's own choice. */
  readonly model?: string | undefined
  /** Of OpenClaw: what serves the model. */
  readonly inferenceConnectionId?: string | undefined
  /** Of Codex: uses the app server that the person already runs. */
  readonly appServer?: 'running' | undefined
}

export interface LocalAgentRecord {
  readonly id: string
  readonly name: string
  /** The project on this computer that it works in. */
  readonly folder: string
  readonly runtime: LocalRuntime
  readonly instructions: string
  readonly rosterPosition?: number | undefined
}

/** A file that was copied into the host. */
export interface LocalAsset {
  readonly id: string
  readonly name: string
  readonly bytes: number
}

export interface LocalConversationRecord {
  readonly id: string
  readonly agentId: string
  readonly name: string
  readonly runtime: LocalRuntime
  /** What the person has written and not sent. */
  readonly draft: string
  readonly draftAttachments?: readonly LocalAsset[] | undefined
  /** The same conversation in the runtime's own history. */
  readonly nativeId?: string | undefined
  readonly relaySourceId?: string | undefined
}

/** `unknown`: nobody can tell how the turn ended. */
export const localTurnStatuses = ['queued', 'running', 'completed', 'interrupted', 'failed', 'unknown'] as const
export type LocalTurnStatus = (typeof localTurnStatuses)[number]

/** One turn: a message and the agent's work on it. */
export interface LocalOperation {
  /** Chosen by whoever sent the message, and the same over every repetition. */
  readonly id: string
  /** Another conversation than the sender's when the message went to the inbox of a mentioned agent. */
  readonly threadId: string
  readonly text: string
  readonly status: LocalTurnStatus
  readonly position?: number | undefined
  readonly nativeTurnId?: string | undefined
  readonly senderAgentId?: string | undefined
  readonly attachments?: readonly LocalAsset[] | undefined
}

interface EventHead {
  /** Unique in its conversation, and larger for later events. */
  readonly cursor: number
  readonly operationId: string
  /** The turn as it is now, where it was asked for. */
  readonly operation?: LocalOperation | undefined
}

export const toolStatuses = ['running', 'completed', 'failed', 'unknown'] as const
export type LocalToolStatus = (typeof toolStatuses)[number]

export interface NativeToolCall {
  readonly turnId: string
  readonly itemId: string
  readonly status: LocalToolStatus
}

export type LocalEvent = EventHead &
  (
    | { readonly kind: 'text'; readonly text: string; readonly replace?: boolean | undefined }
    | {
        readonly kind: 'tool'
        readonly name: string
        readonly phase: 'started' | 'completed'
        readonly nativeTool?: NativeToolCall | undefined
      }
    | { readonly kind: 'artifact'; readonly asset: LocalAsset }
    | {
        readonly kind: 'status'
        readonly status: LocalTurnStatus
        readonly failure?: string | undefined
        /** `rate-limit` while the model's server asks for patience. */
        readonly waitingFor?: string | undefined
      }
  )

/** Each kind of event without what only the log knows. */
export type LocalEventContent = LocalEvent extends infer Event
  ? Event extends LocalEvent
    ? Omit<Event, keyof EventHead>
    : never
  : never

/** A message of a native conversation that was copied. */
export interface LocalImportedMessage {
  readonly role: string
  readonly text: string
}

export interface LocalHistory {
  /** The oldest first. */
  readonly operations: readonly LocalOperation[]
  readonly events: readonly LocalEvent[]
  /** What reads the older ones; null at the beginning. */
  readonly next: number | string | null
  readonly imported?: readonly LocalImportedMessage[] | undefined
}

export interface SubmittedTurn extends LocalOperation {
  /** True when this call made the turn. */
  readonly fresh: boolean
  /** The draft that the host holds now. */
  readonly remainingDraft?:
    | { readonly draft: string; readonly draftAttachments?: readonly LocalAsset[] | undefined }
    | undefined
}

export const runtimeStates = ['ready', 'missing', 'sign-in-required', 'unavailable'] as const

export interface LocalRuntimeStatus {
  readonly status: (typeof runtimeStates)[number]
  readonly models: readonly { readonly id: string; readonly name: string }[]
}

/** How a new conversation with Codex is to run. */
export interface CodexConversationChoice {
  readonly folder: string
  readonly model?: string | undefined
  readonly draft: string
  readonly appServer?: 'running' | undefined
}

export interface LocalCommand {
  readonly name: string
  readonly display_name?: string | undefined
  readonly description?: string | undefined
  /** `skill` for a skill of the project. */
  readonly source: string
}

/** A conversation in the history of the runtime itself. */
export interface NativeConversation {
  readonly id: string
  readonly name: string
  readonly folder: string
}

export interface InferenceConnection {
  readonly id: string
  readonly mode: 'direct' | 'offline' | 'codex' | 'quillmar'
  readonly endpoint: string
  readonly model: string
  /** The model takes pictures. */
  readonly vision?: boolean | undefined
  /** The sign-in that a hosted connection belongs to. */
  readonly scope?: string | undefined
  /** In the answer of what creates one: false when it was there already. */
  readonly created?: boolean | undefined
}

export interface LocalRoutine {
  readonly id: string
  readonly threadId: string
  readonly text: string
  readonly intervalMinutes: number
  readonly enabled?: boolean | undefined
  readonly missed: number
  readonly scheduleStatus?: string | undefined
  readonly nextAt?: number | undefined
  readonly lastRun?: { readonly at: number; readonly status: string } | undefined
}

export interface McpConfigurationState {
  readonly path: string
  readonly servers: readonly string[]
}

export interface OpenClawServer {
  readonly name: string
  readonly tools: readonly string[]
  readonly unavailable?: boolean | undefined
}

export interface OpenClawToolsReport {
  readonly servers: readonly OpenClawServer[]
  readonly tools: readonly string[]
  readonly mcpIssue?: string | undefined
  readonly compaction?: string | undefined
  readonly automaticTitlesAndRecaps?: string | undefined
  readonly memorySearch?: string | undefined
  readonly browser?: string | undefined
  readonly mcpOAuth?: Readonly<Record<string, string>> | undefined
}

export interface NativeCodexItem {
  readonly id: string
  readonly kind: string
  readonly text?: string | undefined
  readonly label?: string | undefined
  readonly status?: string | undefined
}

export interface NativeCodexTurn {
  readonly id: string
  readonly status: string
  readonly items: readonly NativeCodexItem[]
}

export interface NativeCodexHistory {
  readonly turns: readonly NativeCodexTurn[]
  readonly next?: number | string | null | undefined
  readonly active?: boolean | undefined
}

export const readLocalRuntime: Reader<LocalRuntime> = recordOf<LocalRuntime>(
  { kind: oneOf(...localRuntimeKinds) },
  { model: text, inferenceConnectionId: text, appServer: oneOf('running') },
)

export const readLocalAgent: Reader<LocalAgentRecord> = recordOf<LocalAgentRecord>(
  { id: filledText, name: text, folder: text, runtime: readLocalRuntime, instructions: text },
  { rosterPosition: number },
)

export const readLocalAsset: Reader<LocalAsset> = recordOf<LocalAsset>(
  { id: filledText, name: text, bytes: number },
  {},
)

const readAssets = listOf(readLocalAsset)

export const readLocalConversation: Reader<LocalConversationRecord> = recordOf<LocalConversationRecord>(
  { id: filledText, agentId: text, name: text, runtime: readLocalRuntime, draft: text },
  { draftAttachments: readAssets, nativeId: filledText, relaySourceId: filledText },
)

const readTurnStatus = oneOf(...localTurnStatuses)

const operationMembers = {
  required: { id: filledText, threadId: filledText, text, status: readTurnStatus },
  optional: { position: number, nativeTurnId: filledText, senderAgentId: filledText, attachments: readAssets },
} as const

export const readLocalOperation: Reader<LocalOperation> = recordOf<LocalOperation>(
  operationMembers.required,
  operationMembers.optional,
)

export const readSubmittedTurn: Reader<SubmittedTurn> = recordOf<SubmittedTurn>(
  { ...operationMembers.required, fresh: flag },
  {
    ...operationMembers.optional,
    remainingDraft: recordOf<NonNullable<SubmittedTurn['remainingDraft']>>(
      { draft: text },
      { draftAttachments: readAssets },
    ),
  },
)

const eventHead = { cursor: readWhen(isSafeCount), operationId: filledText }
const readNativeTool = recordOf<NativeToolCall>(
  { turnId: filledText, itemId: filledText, status: oneOf(...toolStatuses) },
  {},
)

type EventOf<Kind extends LocalEvent['kind']> = Extract<LocalEvent, { readonly kind: Kind }>

const eventReaders: { readonly [Kind in LocalEvent['kind']]: Reader<LocalEvent> } = {
  text: recordOf<EventOf<'text'>>(
    { ...eventHead, kind: oneOf('text'), text },
    { operation: readLocalOperation, replace: flag },
  ),
  tool: recordOf<EventOf<'tool'>>(
    { ...eventHead, kind: oneOf('tool'), name: text, phase: oneOf('started', 'completed') },
    { operation: readLocalOperation, nativeTool: readNativeTool },
  ),
  artifact: recordOf<EventOf<'artifact'>>(
    { ...eventHead, kind: oneOf('artifact'), asset: readLocalAsset },
    { operation: readLocalOperation },
  ),
  status: recordOf<EventOf<'status'>>(
    { ...eventHead, kind: oneOf('status'), status: readTurnStatus },
    { operation: readLocalOperation, failure: text, waitingFor: text },
  ),
}

const readEventKind = oneOf('text', 'tool', 'artifact', 'status')

export const readLocalEvent: Reader<LocalEvent> = (value) => {
  const kind = isObject(value) ? readEventKind(value.kind) : undefined
  return kind && eventReaders[kind](value)
}

const readNext = nullOr(either(number, filledText))

export const readLocalHistory: Reader<LocalHistory> = recordOf<LocalHistory>(
  { operations: listOf(readLocalOperation), events: listOf(readLocalEvent), next: (value) => readNext(value ?? null) },
  { imported: listOf(recordOf<LocalImportedMessage>({ role: text, text }, {})) },
)

const readModel = recordOf<{ readonly id: string; readonly name: string }>({ id: filledText, name: text }, {})

export const readLocalRuntimeStatus: Reader<LocalRuntimeStatus> = recordOf<LocalRuntimeStatus>(
  { status: oneOf(...runtimeStates), models: listOf(readModel) },
  {},
)

export const readLocalCommand: Reader<LocalCommand> = recordOf<LocalCommand>(
  { name: filledText, source: text },
  { display_name: text, description: text },
)

export const readNativeConversation: Reader<NativeConversation> = recordOf<NativeConversation>(
  { id: filledText, name: text, folder: text },
  {},
)

export const readInferenceConnection: Reader<InferenceConnection> = recordOf<InferenceConnection>(
  { id: filledText, mode: oneOf('direct', 'offline', 'codex', 'quillmar'), endpoint: text, model: text },
  { vision: flag, scope: text, created: flag },
)

export const readLocalRoutine: Reader<LocalRoutine> = recordOf<LocalRoutine>(
  { id: filledText, threadId: filledText, text, intervalMinutes: number, missed: number },
  {
    enabled: flag,
    scheduleStatus: text,
    nextAt: number,
    lastRun: recordOf<NonNullable<LocalRoutine['lastRun']>>({ at: number, status: text }, {}),
  },
)

export const readMcpConfiguration: Reader<McpConfigurationState> = recordOf<McpConfigurationState>(
  { path: text, servers: listOf(text) },
  {},
)

const readTextMap: Reader<Readonly<Record<string, string>>> = (value) => {
  const members = object(value)
  return (
    members &&
    (Object.fromEntries(Object.entries(members).filter((entry) => typeof entry[1] === 'string')) as Record<
      string,
      string
    >)
  )
}

export const readOpenClawTools: Reader<OpenClawToolsReport> = recordOf<OpenClawToolsReport>(
  {
    servers: listOf(
      recordOf<OpenClawServer>(
        { name: text, tools: listOf(text) },
        { unavailable: (value) => present(value) !== undefined && value !== false },
      ),
    ),
    tools: listOf(text),
  },
  {
    mcpIssue: text,
    compaction: text,
    automaticTitlesAndRecaps: text,
    memorySearch: text,
    browser: text,
    mcpOAuth: readTextMap,
  },
)

const readNativeItem = recordOf<NativeCodexItem>({ id: text, kind: filledText }, { text, label: text, status: text })

export const readNativeCodexHistory: Reader<NativeCodexHistory> = recordOf<NativeCodexHistory>(
  { turns: listOf(recordOf<NativeCodexTurn>({ id: filledText, status: text, items: listOf(readNativeItem) }, {})) },
  { next: either(number, filledText), active: flag },
)

/** At most 40, and each with its name. */
export const isHostedModelList = (value: unknown): value is { models: { id: string; name: string }[] } =>
  isObject(value) &&
  isBoundedList(value.models, 40, (model): model is { id: string; name: string } => readModel(model) !== undefined)
