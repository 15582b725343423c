import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { isBlank } from '#shared/checks.ts'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import { type LocalRuntime, readLocalRuntime } from '#shared/local-agents/records.ts'
import { either, filledText, listOf, recordOf, text } from '#shared/readers.ts'
import { Refusal, required } from '../refusal.ts'
import type { Host } from '../host.ts'
import { type MethodHandlers, taking } from './method.ts'
import { checkProjectFolder, fullPath } from './project-folders.ts'
import { transcriptOf } from '../turns/transcript.ts'

const longestName = 120
const longestInstructions = 8_192
const unknownAgent = 'This Local agent is no longer on this computer'

const readSavedAgent = recordOf<LocalHostInput<'saveAgent'>>(
  {},
  { id: filledText, name: text, folder: text, runtime: readLocalRuntime, instructions: text },
)

const readMove = recordOf<LocalHostInput<'moveAgent'>>(
  {
    agentId: filledText,
    move: either(
      recordOf<{ readonly after_id: string }>({ after_id: filledText }, {}),
      recordOf<{ readonly before_id: string }>({ before_id: filledText }, {}),
    ),
  },
  {},
)

const readAgentId = recordOf<{ readonly agentId: string }>({ agentId: filledText }, {})
const readFolders = recordOf<LocalHostInput<'saveProjects'>>({ folders: listOf(filledText) }, {})

function checkName(chosen: string): string {
  const name = chosen.trim()
  if (isBlank(name)) throw new Refusal('Name the agent')
  if (name.length > longestName) throw new Refusal(`Use up to ${longestName} characters for the name`)
  return name
}

function checkInstructions(instructions: string): string {
  if (instructions.length > longestInstructions) {
    throw new Refusal(`Use up to ${longestInstructions.toLocaleString('en')} characters of instructions`)
  }
  return instructions
}

/** In one form, so that equal runtimes are equal texts. */
const normalized = ({ kind, model, inferenceConnectionId }: LocalRuntime): LocalRuntime => ({
  kind,
  ...(model && { model }),
  ...(kind === 'openclaw' && inferenceConnectionId && { inferenceConnectionId }),
})

type AgentMethod = 'roster' | 'saveAgent' | 'moveAgent' | 'deleteAgent' | 'exportAgent' | 'projects' | 'saveProjects'

export function createAgentMethods(host: Host): Pick<MethodHandlers, AgentMethod> {
  const { catalog, agents, conversations, connections, turns, settings, runner } = host

  function checkRuntime(chosen: LocalRuntime | undefined, saved: LocalRuntime | undefined): LocalRuntime {
    const runtime = normalized(required(chosen ?? saved, 'Choose a runtime for the agent'))
    // An agent whose connection is gone can still get another name.
    const isKept = isDeepStrictEqual(runtime, saved)
    if (!isKept && runtime.kind === 'openclaw' && !connections.find(runtime.inferenceConnectionId ?? '')) {
      throw new Refusal('Choose an inference connection')
    }
    return runtime
  }

  return {
    roster: () => agents.list(),

    saveAgent: taking(readSavedAgent, async (input) => {
      const chosenFolder = input.folder === undefined ? undefined : fullPath(input.folder)
      const isKept = input.id !== undefined && agents.find(input.id)?.folder === chosenFolder
      // The only wait comes first: from here on nobody else can change the agent meanwhile.
      if (chosenFolder !== undefined && !isKept) await checkProjectFolder(chosenFolder, settings.get('projects'))
      const saved = input.id === undefined ? null : required(agents.find(input.id), unknownAgent)
      const agent = {
        id: saved?.id ?? randomUUID(),
        name: checkName(input.name ?? saved?.name ?? ''),
        folder: required(chosenFolder ?? saved?.folder, 'Choose a project folder'),
        runtime: checkRuntime(input.runtime, saved?.runtime),
        instructions: checkInstructions(input.instructions ?? saved?.instructions ?? ''),
      }
      catalog.change(() => {
        agents.save(agent)
        if (saved && saved.name !== agent.name) conversations.renameAgent(agent.id, saved.name, agent.name)
      })
      return agents.find(agent.id)!
    }),

    moveAgent: taking(readMove, ({ agentId, move }) => {
      const ids = agents.list().map(({ id }) => id)
      const neighbour = 'after_id' in move ? move.after_id : move.before_id
      if (!ids.includes(agentId) || !ids.includes(neighbour)) throw new Refusal(unknownAgent)
      if (neighbour === agentId) return ids
      const others = ids.filter((id) => id !== agentId)
      const place = others.indexOf(neighbour) + ('after_id' in move ? 1 : 0)
      const order = others.toSpliced(place, 0, agentId)
      catalog.change(() => agents.arrange(order))
      return order
    }),

    deleteAgent: taking(readAgentId, async ({ agentId }) => {
      const threadIds = conversations.ofAgent(agentId).map(({ id }) => id)
      const deleted = catalog.change(() => agents.remove(agentId))
      // Afterwards, or what waits behind a stopped turn would begin.
      await runner.stopAll(threadIds)
      return { deleted }
    }),

    exportAgent: taking(readAgentId, ({ agentId }) => {
      const { name, folder, runtime, instructions } = required(agents.find(agentId), unknownAgent)
      return {
        version: 1,
        name,
        folder,
        runtime: { kind: runtime.kind, model: runtime.model },
        instructions,
        conversations: conversations
          .ofAgent(agentId)
          .toReversed()
          .map(({ id }) => conversations.find(id)!)
          .map((conversation) => ({ name: conversation.name, messages: transcriptOf(conversation, turns) })),
      }
    }),

    projects: () => settings.get('projects'),
    saveProjects: taking(readFolders, ({ folders }) => {
      catalog.change(() => settings.set('projects', [...new Set(folders)]))
      return null
    }),
  }
}
