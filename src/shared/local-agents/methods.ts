import type {
  CodexConversationChoice,
  InferenceConnection,
  LocalAgentRecord,
  LocalAsset,
  LocalCommand,
  LocalConversationRecord,
  LocalEvent,
  LocalHistory,
  LocalRoutine,
  LocalRuntime,
  LocalRuntimeKind,
  LocalRuntimeStatus,
  McpConfigurationState,
  NativeConversation,
  OpenClawToolsReport,
  SubmittedTurn,
} from './records.ts'

export interface LocalHostHello {
  readonly version: 1
  /** The build for which the host was started. */
  readonly build: string
  readonly pid: number
}

/** Where the host reads or steers the page that stands beside a conversation. */
export interface DesktopBrowserEndpoint {
  readonly port: number
  readonly token: string
  readonly opening: string
}

export interface SubmitInput {
  readonly threadId: string
  readonly operationId: string
  readonly text: string
  readonly attachments: readonly string[]
  readonly desktopBrowser?: DesktopBrowserEndpoint | undefined
}

export interface SavedAgentInput {
  /** Absent for a new agent. */
  readonly id?: string | undefined
  readonly name?: string | undefined
  readonly folder?: string | undefined
  readonly runtime?: LocalRuntime | undefined
  readonly instructions?: string | undefined
}

export interface NewInference {
  readonly mode: 'offline' | 'direct'
  readonly endpoint: string
  readonly model: string
  readonly vision?: boolean | undefined
  readonly key?: string | undefined
  /** Of a direct connection, chosen by the core. */
  readonly id?: string | undefined
}

type Deleted = { readonly deleted: boolean }
type InThread = { readonly threadId: string }
type Nothing = null

/**
 * Every request that the host of the Local agents answers: its input, and the answer that the callers rely on. `null`
 * stands for "nothing", since an answer without a result means a broken host.
 */
export interface LocalHostMethods {
  hello(): LocalHostHello
  shutdown(input?: { readonly expectedPid: number }): Nothing
  /** Tells once where the damaged file lies whose agents are missing now. */
  takeDamagedFile(): string | null
  background(): boolean
  setBackground(input: { readonly enabled: boolean }): boolean

  roster(): readonly LocalAgentRecord[]
  saveAgent(input: SavedAgentInput): LocalAgentRecord
  moveAgent(input: {
    readonly agentId: string
    readonly move: { readonly after_id: string } | { readonly before_id: string }
  }): readonly string[]
  deleteAgent(input: { readonly agentId: string }): Deleted
  exportAgent(input: { readonly agentId: string }): unknown
  discover(input: { readonly agentId: string }): readonly NativeConversation[]
  importNative(input: { readonly agentId: string; readonly nativeId: string }): LocalConversationRecord
  adoptNative(input: { readonly agentId: string; readonly nativeId: string }): LocalConversationRecord

  threads(input: { readonly agentId: string }): readonly LocalConversationRecord[]
  createThread(input: {
    readonly agentId: string
    readonly handoffFrom?: string | undefined
    readonly codex?: CodexConversationChoice | undefined
  }): LocalConversationRecord
  history(input: InThread & { readonly before?: number | string | undefined }): LocalHistory
  events(input: InThread & { readonly after: number; readonly includeOperations?: true }): readonly LocalEvent[]
  saveDraft(input: InThread & { readonly draft: string; readonly attachments: readonly string[] }): Nothing
  submit(input: SubmitInput): SubmittedTurn
  stop(input: { readonly operationId: string }): Nothing
  commands(input: InThread & { readonly mentions?: true }): readonly LocalCommand[]
  setCodexModel(input: InThread & { readonly model: string }): Nothing
  status(input: {
    readonly runtime: LocalRuntimeKind
    readonly codexAppServer?: 'running' | undefined
  }): LocalRuntimeStatus

  inference(): readonly InferenceConnection[]
  saveInference(input: NewInference): InferenceConnection
  unlockInference(input: { readonly id: string; readonly key: string }): Nothing
  restoreInference(input: { readonly id: string; readonly key: string }): Nothing
  removeInference(input: { readonly id: string }): Deleted
  saveCodexInference(input: { readonly model: string }): InferenceConnection
  saveQuillmarInference(input: {
    readonly endpoint: string
    readonly key: string
    readonly model: string
    readonly scope: string
  }): InferenceConnection
  unlockQuillmarInference(input: {
    readonly endpoint: string
    readonly key: string
    readonly id: string
    readonly scope: string
  }): Nothing
  /** Null locks all of them. */
  lockQuillmarInference(input: { readonly keys: readonly string[] | null }): Nothing
  quillmarInferenceConnections(): readonly { readonly id: string; readonly model: string; readonly scope: string }[]

  mcpConfiguration(): McpConfigurationState | null
  saveMcpConfiguration(input: { readonly path: string | null }): McpConfigurationState | null
  startMcpOAuth(input: InThread & { readonly serverName: string; readonly attemptId: string }): Nothing
  readMcpOAuth(input: { readonly attemptId: string }): { readonly state: string; readonly url?: string | undefined }
  closeMcpOAuth(input: { readonly attemptId: string }): Nothing
  /** Hands over the key, in hexadecimal digits, under which the sign-ins at MCP servers rest. */
  unlockMcpSignIns(input: { readonly key: string }): Nothing
  openClawTools(input: InThread): OpenClawToolsReport

  openClawComputer(input: InThread): string
  openClawComputerReadiness(input: InThread): string
  setOpenClawComputer(input: InThread & { readonly enabled: boolean }): Nothing
  configureMacOpenClawComputer(input: {
    readonly threadId?: string | undefined
    readonly endpoint: { readonly v: 1; readonly socketPath: string; readonly binaryPath: string } | null
    readonly socketPath?: string | undefined
  }): string | null

  routines(input: InThread): readonly LocalRoutine[]
  saveRoutine(input: InThread & { readonly text: string; readonly intervalMinutes: number }): LocalRoutine
  updateRoutine(
    input: { readonly routineId: string } & (
      | { readonly enabled: boolean }
      | { readonly threadId: string; readonly text: string; readonly intervalMinutes: number }
    ),
  ): LocalRoutine & { readonly changed: boolean }
  deleteRoutine(input: { readonly routineId: string }): Deleted
  wakeRoutine(): Nothing
  projects(): readonly string[]
  saveProjects(input: { readonly folders: readonly string[] }): Nothing
  importAsset(input: { readonly path: string }): LocalAsset
  assetPath(input: { readonly assetId: string }): { readonly path: string; readonly name: string }

  /** A call for the Codex conversations of a cloud agent. */
  hostedCodex(input: {
    readonly orletId: string
    readonly call: { readonly method: string; readonly input?: unknown }
    readonly relay?: unknown
  }): unknown
}

export type LocalHostMethod = keyof LocalHostMethods
export type LocalHostInput<Name extends LocalHostMethod> = Parameters<LocalHostMethods[Name]>[0]
export type LocalHostAnswer<Name extends LocalHostMethod> = ReturnType<LocalHostMethods[Name]>

/** Whoever sends requests to a host: a client, or a handle that starts one first. */
export interface LocalHostRequester {
  request<Name extends LocalHostMethod>(
    method: Name,
    ...input: Parameters<LocalHostMethods[Name]>
  ): Promise<LocalHostAnswer<Name>>
}

/**
 * What the page may do with a method: send it as it is; send it while the core does its own part of it; or nothing, with
 * the sentence that says so.
 */
export type PageRule = 'passes' | 'routed' | { readonly refusal: string }

const signInElsewhere = { refusal: 'Use Local Integrations to connect an MCP server' }
const schedulerOnly = { refusal: 'Only the Local scheduler can wake a routine' }
const desktopOnly = { refusal: 'Choose the file through Desktop' }

export const pageRules: Readonly<Record<LocalHostMethod, PageRule>> = {
  hello: 'passes',
  shutdown: desktopOnly,
  takeDamagedFile: 'passes',
  background: 'passes',
  setBackground: 'routed',
  roster: 'passes',
  saveAgent: 'passes',
  moveAgent: 'passes',
  deleteAgent: 'passes',
  exportAgent: 'passes',
  discover: 'passes',
  importNative: 'passes',
  adoptNative: 'passes',
  threads: 'passes',
  createThread: 'passes',
  history: 'passes',
  events: 'passes',
  saveDraft: 'passes',
  submit: 'routed',
  stop: 'passes',
  commands: 'passes',
  setCodexModel: 'passes',
  status: 'passes',
  inference: 'passes',
  saveInference: 'routed',
  unlockInference: 'routed',
  restoreInference: desktopOnly,
  removeInference: 'routed',
  saveCodexInference: 'passes',
  saveQuillmarInference: desktopOnly,
  unlockQuillmarInference: desktopOnly,
  lockQuillmarInference: desktopOnly,
  quillmarInferenceConnections: desktopOnly,
  mcpConfiguration: 'passes',
  saveMcpConfiguration: desktopOnly,
  startMcpOAuth: signInElsewhere,
  readMcpOAuth: signInElsewhere,
  closeMcpOAuth: signInElsewhere,
  unlockMcpSignIns: signInElsewhere,
  openClawTools: 'passes',
  openClawComputer: 'passes',
  openClawComputerReadiness: 'passes',
  setOpenClawComputer: 'passes',
  configureMacOpenClawComputer: desktopOnly,
  routines: 'passes',
  saveRoutine: 'passes',
  updateRoutine: 'passes',
  deleteRoutine: 'passes',
  wakeRoutine: schedulerOnly,
  projects: 'passes',
  saveProjects: 'passes',
  importAsset: desktopOnly,
  assetPath: desktopOnly,
  hostedCodex: desktopOnly,
}

export const isLocalHostMethod = (name: unknown): name is LocalHostMethod =>
  typeof name === 'string' && Object.hasOwn(pageRules, name)

const usualLimitMs = 45_000
const longToolsMs = 75_000

const otherLimits: Partial<Record<LocalHostMethod, number>> = {
  hello: 2_000,
  openClawComputerReadiness: 155_000,
  openClawTools: longToolsMs,
  saveMcpConfiguration: longToolsMs,
  setOpenClawComputer: longToolsMs,
  configureMacOpenClawComputer: longToolsMs,
  removeInference: longToolsMs,
}

/** How long an answer may take. */
export const timeLimitOf = (method: LocalHostMethod): number => otherLimits[method] ?? usualLimitMs
