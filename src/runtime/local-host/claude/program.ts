import type { NativeProgram } from '../native/native-program.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { findClaudeCommands } from './commands.ts'
import type { ClaudeRuntime } from './runtime.ts'
import { findClaudeSessions, readClaudeSession } from './sessions.ts'
import { readClaudeStatus } from './status.ts'

export const createClaudeProgram = (programs: PersonPrograms, { commandsIn }: ClaudeRuntime): NativeProgram => ({
  status: () => readClaudeStatus(programs),
  async commandsIn(folder) {
    const names = commandsIn(folder) ?? (await findClaudeCommands(folder, await programs.environment()))
    return names.map((name) => ({ name, source: 'command' }))
  },
  conversations: async () => findClaudeSessions(await programs.environment()),
  messagesOf: async (nativeId, room) => readClaudeSession(await programs.environment(), nativeId, room),
})
