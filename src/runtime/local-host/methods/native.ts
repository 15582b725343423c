import { randomUUID } from 'node:crypto'
import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { filledText, recordOf } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import type { NativeProgram } from '../native/native-program.ts'
import { nameInstructions } from '../native/turn-preparation.ts'
import { Refusal, required } from '../refusal.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import { conversationName } from '../turns/conversation-name.ts'
import { type MethodHandlers, taking } from './method.ts'
import { checkProjectFolder } from './project-folders.ts'

/** In letters: more than anybody reads, and still one answer. */
const historyRoom = 2_000_000

const gone = 'This native conversation is no longer on this computer'

const readAgentId = recordOf<{ readonly agentId: string }>({ agentId: filledText }, {})
const readChoice = recordOf<{ readonly agentId: string; readonly nativeId: string }>(
  { agentId: filledText, nativeId: filledText },
  {},
)

type NativeMethod = 'discover' | 'importNative' | 'adoptNative'

export function createNativeMethods(host: Host): Pick<MethodHandlers, NativeMethod> {
  const { catalog, agents, conversations, nativePrograms, settings } = host
  const findAgent = (id: string) => required(agents.find(id), 'This Local agent is no longer on this computer')

  const programOf = ({ runtime: { kind } }: LocalAgentRecord) => (kind === 'openclaw' ? null : nativePrograms[kind])

  async function find(agent: LocalAgentRecord, nativeId: string) {
    const program = required(programOf(agent), gone)
    const found = (await program.conversations()).find(({ id }) => id === nativeId)
    return { program, ...required(found, gone) }
  }

  const messagesOf = async (program: NativeProgram, nativeId: string) =>
    required(await program.messagesOf(nativeId, historyRoom), gone)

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
      const found = (await programOf(findAgent(agentId))?.conversations()) ?? []
      const own = conversations.withNativeId()
      return found.filter(({ id }) => !own.has(id)).map((one) => ({ ...one, name: conversationName(one.name) }))
    }),

    importNative: taking(readChoice, async ({ agentId, nativeId }) => {
      const agent = findAgent(agentId)
      const { program, name } = await find(agent, nativeId)
      return add(agentId, { name, folder: agent.folder, imported: await messagesOf(program, nativeId) })
    }),

    adoptNative: taking(readChoice, async ({ agentId, nativeId }) => {
      const agent = findAgent(agentId)
      const { program, name, folder } = await find(agent, nativeId)
      await checkProjectFolder(folder, settings.get('projects'))
      const instructions = nameInstructions(agents, { ...agent, agentId })
      await program.open?.({ nativeId, folder, runtime: agent.runtime }, instructions)
      const imported = await messagesOf(program, nativeId)
      const known = conversations.withNativeId().get(nativeId)
      // Asked twice, or of another agent meanwhile: two conversations would write into one.
      if (known && known.agentId !== agentId) throw new Refusal('Another Local agent goes on with this conversation')
      return known ? conversations.record(known.id) : add(agentId, { name, folder, imported, nativeId })
    }),
  }
}
