import { randomUUID } from 'node:crypto'
import type {
  LocalAgentRecord,
  LocalCommand,
  LocalImportedMessage,
  NativeConversation,
} from '#shared/local-agents/records.ts'
import { filledText, recordOf } from '#shared/readers.ts'
import { findClaudeSessions, readClaudeSession } from '../claude/sessions.ts'
import { findCodexCommands, findCodexThreads, isSessionLost, openThread, readThreadMessages } from '../codex/threads.ts'
import { MissingProgram } from '../codex/server.ts'
import type { Host } from '../host.ts'
import { nameInstructions } from '../native/turn-preparation.ts'
import { Refusal, required } from '../refusal.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import { conversationName } from '../turns/conversation-name.ts'
import { type MethodHandlers, taking } from './method.ts'
import { checkProjectFolder } from './project-folders.ts'

/** In letters: more than anybody reads, and still one answer. */
const historyRoom = 2_000_000

/** The server that a terminal leaves behind keeps the conversation open for another minute. */
const isOpen = 'Close this conversation in its native app first. Codex lets go of it a minute later.'
const gone = 'This native conversation is no longer on this computer'

const readAgentId = recordOf<{ readonly agentId: string }>({ agentId: filledText }, {})
const readChoice = recordOf<{ readonly agentId: string; readonly nativeId: string }>(
  { agentId: filledText, nativeId: filledText },
  {},
)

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

/** What can be called in a conversation with a program of the person's. */
export async function findNativeCommands(
  { codex, claude }: Host,
  { folder, runtime }: StoredConversation,
): Promise<LocalCommand[]> {
  if (runtime.kind === 'codex') return withCodex(codex.use((connection) => findCodexCommands(connection, folder)))
  return claude.commandsIn(folder).map((name) => ({ name, source: 'command' }))
}

type NativeMethod = 'discover' | 'importNative' | 'adoptNative'

export function createNativeMethods(host: Host): Pick<MethodHandlers, NativeMethod> {
  const { catalog, agents, codex, conversations, programs, settings } = host
  const findAgent = (id: string) => required(agents.find(id), 'This Local agent is no longer on this computer')

  async function findAll({ runtime }: LocalAgentRecord): Promise<readonly NativeConversation[]> {
    if (runtime.kind === 'codex') return withCodex(codex.use(findCodexThreads))
    return runtime.kind === 'claude' ? findClaudeSessions(await programs.environment()) : []
  }

  async function find(agent: LocalAgentRecord, nativeId: string): Promise<NativeConversation> {
    return required(
      (await findAll(agent)).find(({ id }) => id === nativeId),
      gone,
    )
  }

  async function messagesOf({ runtime }: LocalAgentRecord, nativeId: string): Promise<readonly LocalImportedMessage[]> {
    if (runtime.kind === 'claude') {
      return required(await readClaudeSession(await programs.environment(), nativeId, historyRoom), gone)
    }
    return withCodex(codex.use((connection) => readThreadMessages(connection, nativeId, historyRoom)))
  }

  function add(agentId: string, from: Pick<StoredConversation, 'name' | 'folder' | 'imported' | 'nativeId'>) {
    const id = randomUUID()
    // It may have changed while its program was asked.
    const { runtime, instructions } = findAgent(agentId)
    catalog.change(() =>
      conversations.add({ ...from, id, agentId, runtime, instructions, draft: '', name: conversationName(from.name) }),
    )
    return conversations.record(id)
  }

  return {
    discover: taking(readAgentId, async ({ agentId }) => {
      const found = await findAll(findAgent(agentId))
      const own = conversations.withNativeId()
      return found.filter(({ id }) => !own.has(id)).map((one) => ({ ...one, name: conversationName(one.name) }))
    }),

    importNative: taking(readChoice, async ({ agentId, nativeId }) => {
      const agent = findAgent(agentId)
      const { name } = await find(agent, nativeId)
      return add(agentId, { name, folder: agent.folder, imported: await messagesOf(agent, nativeId) })
    }),

    adoptNative: taking(readChoice, async ({ agentId, nativeId }) => {
      const agent = findAgent(agentId)
      const { name, folder } = await find(agent, nativeId)
      await checkProjectFolder(folder, settings.get('projects'))
      if (agent.runtime.kind === 'codex') {
        // Fails while another program has it open.
        const conversation = { nativeId, folder, runtime: agent.runtime }
        const instructions = nameInstructions(agents, { ...agent, agentId })
        const options = { instructions, earlier: () => [] }
        await withCodex(codex.use((connection) => openThread(connection, conversation, options)))
      }
      const imported = await messagesOf(agent, nativeId)
      const known = conversations.withNativeId().get(nativeId)
      // Asked twice, or of another agent meanwhile: two conversations would write into one.
      if (known && known.agentId !== agentId) throw new Refusal('Another Local agent goes on with this conversation')
      return known ? conversations.record(known.id) : add(agentId, { name, folder, imported, nativeId })
    }),
  }
}
