import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import type { LocalRuntimeKind, LocalToolStatus } from '#shared/local-agents/records.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import type { StoredTurn } from '../storage/turns.ts'

export interface TurnToRun {
  readonly turn: StoredTurn
  readonly conversation: StoredConversation
  /** The page that the person has open beside the conversation. */
  readonly desktopBrowser: DesktopBrowserEndpoint | null
}

export interface ReportedTool {
  readonly id: string
  readonly name: string
  readonly status: LocalToolStatus
  /** The turn in the runtime's own history, where it keeps one. */
  readonly nativeTurnId?: string | undefined
}

/** What a runtime tells while it works on a turn. */
export interface TurnReport {
  /** A piece of the reply. With `replace` it takes the place of all earlier ones. */
  text(piece: string, options?: { readonly replace?: boolean }): void
  tool(call: ReportedTool): void
  /** Null when it goes on. */
  waitsFor(reason: 'rate-limit' | null): void
}

export interface TurnEnd {
  /** `unknown` only where another program may have gone on, and nobody can find out. */
  readonly status: 'completed' | 'interrupted' | 'failed' | 'unknown'
  /** A code for which the page has a sentence. */
  readonly failure?: string | undefined
}

/** One kind of program that works for Local agents. */
export interface AgentRuntime {
  /**
   * Works on one turn until it ends. An aborted signal stops it, and whatever it started has ended when this settles.
   * A rejection counts as a failure without a name.
   */
  run(work: TurnToRun, report: TurnReport, signal: AbortSignal): Promise<TurnEnd>
  /** Whether turns of the conversation go on without this process. Absent: none does. */
  outlives?(conversation: StoredConversation): boolean
  /** Finds out how a turn ends that an earlier process has begun. */
  recover?(work: TurnToRun, report: TurnReport, signal: AbortSignal): Promise<TurnEnd>
}

export type AgentRuntimes = Readonly<Record<LocalRuntimeKind, AgentRuntime>>
