import type {
  LocalCommand,
  LocalImportedMessage,
  LocalRuntimeKind,
  LocalRuntimeStatus,
  NativeConversation,
} from '#shared/local-agents/records.ts'
import type { StoredConversation } from '../storage/conversations.ts'

/** A program of the person's, which also works without us and keeps conversations of its own. */
export interface NativeProgram {
  status(codexAppServer: 'running' | undefined): Promise<LocalRuntimeStatus>
  commandsIn(folder: string): Promise<LocalCommand[]>
  /** The newest first. */
  conversations(): Promise<readonly NativeConversation[]>
  /** What was said in one of them, or null when it is gone. With less room, only its end. */
  messagesOf(nativeId: string, room: number): Promise<readonly LocalImportedMessage[] | null>
  /** Rejects while another program has it open. */
  open?(
    conversation: Pick<StoredConversation, 'nativeId' | 'folder' | 'runtime'>,
    instructions: string,
  ): Promise<unknown>
}

export type NativePrograms = Readonly<Record<Exclude<LocalRuntimeKind, 'openclaw'>, NativeProgram>>
