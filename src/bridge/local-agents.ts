import type { LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { InferenceConnection, LocalAsset, McpConfigurationState } from '#shared/local-agents/records.ts'

/** The sign-in under which a cloud agent's conversations on this computer are shown. */
export interface HostedCodexScope {
  readonly organizationId: string
  readonly generation: number
}

export interface LocalStartupStatus {
  readonly enabled: boolean
  readonly running: boolean
  /** Why this installation cannot start Local agents at login. */
  readonly unavailable?: string | undefined
}

export type HostedInferenceStatus =
  | { readonly state: 'signed-out' | 'sign-in-expired' }
  | { readonly state: 'ready'; readonly models: readonly { readonly id: string; readonly name: string }[] }

export interface LocalFileChoice {
  readonly files: readonly LocalAsset[]
  /** What was wrong with the first file that could not be taken. */
  readonly error?: string | undefined
}

export interface LocalFilePreview {
  readonly mimeType: string
  readonly bytes: Uint8Array<ArrayBuffer>
}

export interface LocalAgentAnalytics {
  readonly name: string
  readonly provider?: string | undefined
  readonly generation: number
}

/** What the page does with agents that live on this computer. */
export interface LocalAgentOperations {
  /** Answers what the host answers, so the caller reads it as something from outside. */
  'localAgents.request'(method: LocalHostMethod, input?: unknown): unknown
  'localAgentStartup.status'(): LocalStartupStatus
  'localAgentStartup.set'(enabled: boolean): LocalStartupStatus
  'localQuillmarInference.status'(): HostedInferenceStatus
  'localQuillmarInference.connect'(model: string): InferenceConnection
  /** Gives the id of the attempt. */
  'localMcpOAuth.connect'(threadId: string, serverName: string): string
  'localMcpOAuth.status'(attemptId: string): string
  'localMcpOAuth.cancel'(attemptId: string): void
  browseLocalAgentFolder(): string | null
  editLocalMcpConfiguration(action: 'choose' | 'remove'): McpConfigurationState | null | undefined
  attachLocalAgentFiles(remaining: number, scope?: HostedCodexScope): LocalFileChoice
  importLocalAgentFile(file: { name: string; bytes: Uint8Array }, scope?: HostedCodexScope): LocalAsset
  previewLocalAgentFile(assetId: string, scope?: HostedCodexScope): LocalFilePreview
  /** False when the person cancelled. */
  saveLocalAgentFile(assetId: string, scope?: HostedCodexScope): boolean
  exportLocalAgent(agentId: string): boolean
  requestLocalComputerPermission(permission: 'accessibility' | 'screen-recording'): void
  'hostedCodex.request'(
    scope: HostedCodexScope,
    agentId: string,
    call: { readonly method: string; readonly input?: unknown },
  ): unknown
  'hostedCodex.relayDevice'(scope: HostedCodexScope): string | null
}

export interface LocalAgentEvents {
  onLocalAgentAnalytics: LocalAgentAnalytics
}

export const localAgentOperations: Record<keyof LocalAgentOperations, true> = {
  'localAgents.request': true,
  'localAgentStartup.status': true,
  'localAgentStartup.set': true,
  'localQuillmarInference.status': true,
  'localQuillmarInference.connect': true,
  'localMcpOAuth.connect': true,
  'localMcpOAuth.status': true,
  'localMcpOAuth.cancel': true,
  browseLocalAgentFolder: true,
  editLocalMcpConfiguration: true,
  attachLocalAgentFiles: true,
  importLocalAgentFile: true,
  previewLocalAgentFile: true,
  saveLocalAgentFile: true,
  exportLocalAgent: true,
  requestLocalComputerPermission: true,
  'hostedCodex.request': true,
  'hostedCodex.relayDevice': true,
}
