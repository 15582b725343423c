import { randomUUID } from 'node:crypto'
import { isSafeCount } from '#shared/checks.ts'
import { localAgentSlug } from '#shared/local-agents/mentions.ts'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import type { CodexConversationChoice, LocalCommand, LocalRuntime } from '#shared/local-agents/records.ts'
import { filledText, listOf, number, oneOf, readWhen, recordOf, text } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { findProjectSkills } from '../openclaw/project-skills.ts'
import { Refusal, required } from '../refusal.ts'
import { checkAttachments, checkText, unknownConversation } from './conversation-rules.ts'
import { type MethodHandlers, taking } from './method.ts'
import { checkProjectFolder } from './project-folders.ts'
import { readSubmit, submit } from './submit.ts'
import { unnamedConversation } from '../turns/conversation-name.ts'
import { transcriptOf } from '../turns/transcript.ts'

/** In letters: what a new conversation takes over from an older one. */
const handoffRoom = 200_000

const readAgent = recordOf<{ readonly agentId: string }>({ agentId: filledText }, {})
const readOperation = recordOf<LocalHostInput<'stop'>>({ operationId: filledText }, {})
const readNewThread = recordOf<LocalHostInput<'createThread'>>(
  { agentId: filledText },
  {
    handoffFrom: filledText,
    codex: recordOf<CodexConversationChoice>(
      { folder: text, draft: text },
      { model: text, appServer: oneOf('running') },
    ),
  },
)
const readHistory = recordOf<{ readonly threadId: string; readonly before?: number | undefined }>(
  { threadId: filledText },
  { before: number },
)
const readEvents = recordOf<LocalHostInput<'events'>>(
  { threadId: filledText, after: readWhen(isSafeCount) },
  { includeOperations: (value) => (value === true ? value : undefined) },
)
const readDraft = recordOf<LocalHostInput<'saveDraft'>>(
  { threadId: filledText, draft: text, attachments: listOf(filledText) },
  {},
)
const readCommands = recordOf<LocalHostInput<'commands'>>(
  { threadId: filledText },
  { mentions: (value) => (value === true ? value : undefined) },
)
const readModel = recordOf<LocalHostInput<'setCodexModel'>>({ threadId: filledText, model: filledText }, {})

const codexRuntime = ({ model, appServer }: CodexConversationChoice): LocalRuntime => ({
  kind: 'codex',
  ...(model && { model }),
  ...(appServer && { appServer }),
})

export type ConversationMethod =
  | 'threads'
  | 'createThread'
  | 'history'
  | 'events'
  | 'saveDraft'
  | 'submit'
  | 'stop'
  | 'commands'
  | 'setCodexModel'

export function createConversationMethods(host: Host): Pick<MethodHandlers, ConversationMethod> {
  const { catalog, agents, assets, conversations, nativePrograms, turns, settings, runner } = host
  const find = (threadId: string) => required(conversations.find(threadId), unknownConversation)

  return {
    threads: taking(readAgent, ({ agentId }) => conversations.ofAgent(agentId)),

    createThread: taking(readNewThread, async ({ agentId, handoffFrom, codex }) => {
      const folder = codex && (await checkProjectFolder(codex.folder, settings.get('projects')))
      const agent = required(agents.find(agentId), 'This Local agent is no longer on this computer')
      const id = randomUUID()
      const runtime = codex ? codexRuntime(codex) : agent.runtime
      const conversation = {
        id,
        agentId,
        name: runtime.kind === 'codex' ? unnamedConversation : agent.name,
        folder: folder ?? agent.folder,
        runtime,
        instructions: agent.instructions,
        draft: checkText(codex?.draft ?? ''),
        imported: handoffFrom === undefined ? [] : transcriptOf(find(handoffFrom), turns, handoffRoom),
      }
      catalog.change(() => conversations.add(conversation))
      return conversations.record(id)
    }),

    history: taking(readHistory, ({ threadId, before }) => {
      const { imported } = find(threadId)
      const page = turns.history(threadId, before)
      // It stands before the first turn, so it comes with that one.
      return page.next === null && imported.length > 0 ? { ...page, imported } : page
    }),

    events: taking(readEvents, ({ threadId, after, includeOperations = false }) =>
      turns.eventsAfter(threadId, after, includeOperations),
    ),

    saveDraft: taking(readDraft, ({ threadId, draft, attachments }) => {
      const files = checkAttachments(attachments, assets)
      find(threadId)
      catalog.append(() => conversations.saveDraft(threadId, checkText(draft), files))
      return null
    }),

    submit: taking(readSubmit, (input) => submit(host, input)),

    stop: taking(readOperation, async ({ operationId }) => {
      await runner.stop(operationId)
      return null
    }),

    commands: taking(readCommands, async ({ threadId, mentions }): Promise<LocalCommand[]> => {
      const { agentId, folder, runtime } = find(threadId)
      if (mentions) {
        const others = agents.list().filter(({ id }) => id !== agentId)
        return others.map((agent) => ({
          name: localAgentSlug(agent.id),
          display_name: agent.name,
          description: agent.folder,
          source: 'agent',
        }))
      }
      if (runtime.kind !== 'openclaw') return nativePrograms[runtime.kind].commandsIn(folder)
      return (await findProjectSkills(folder)).map(({ name, description, source }) => ({ name, description, source }))
    }),

    setCodexModel: taking(readModel, ({ threadId, model }) => {
      const { runtime } = find(threadId)
      if (runtime.kind !== 'codex') throw new Refusal('Only conversations with Codex change their model')
      catalog.change(() => conversations.saveRuntime(threadId, { ...runtime, model }))
      return null
    }),
  }
}
