import type { NativeProgram } from '../native/native-program.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { Refusal } from '../refusal.ts'
import { type CodexServer, MissingProgram } from './server.ts'
import { readCodexStatus } from './status.ts'
import { findCodexCommands, findCodexThreads, isSessionLost, openThread, readThreadMessages } from './threads.ts'

/** The server that a terminal leaves behind keeps the conversation open for another minute. */
const isOpen = 'Close this conversation in its native app first. Codex lets go of it a minute later.'

/** In words for the person, when the program itself is what fails. */
export async function withCodex<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (error instanceof Refusal) throw error
    if (isSessionLost(error)) throw new Refusal(isOpen)
    if (error instanceof MissingProgram) throw new Refusal('Install Codex on this computer.')
    console.error(error)
    throw new Refusal('Codex is unavailable.')
  }
}

export const createCodexProgram = (programs: PersonPrograms, { use }: CodexServer): NativeProgram => ({
  status: (appServer) => readCodexStatus(programs, appServer),
  commandsIn: (folder) => withCodex(use((codex) => findCodexCommands(codex, folder))),
  conversations: () => withCodex(use(findCodexThreads)),
  messagesOf: (nativeId, room) => withCodex(use((codex) => readThreadMessages(codex, nativeId, room))),
  open: (conversation, instructions) =>
    withCodex(use((codex) => openThread(codex, conversation, { instructions, earlier: () => [] }))),
})
