import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { dirname } from 'node:path'
import { createInterface } from 'node:readline'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import { filledText, listOf, object, parseJson } from '#shared/readers.ts'
import { endProcess, killGroup } from '../native/end-process.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { reportEvent } from '../native/turn-events.ts'
import { isFolder, keepForNextTurn, nameInstructions } from '../native/turn-preparation.ts'
import type { AgentStore } from '../storage/agents.ts'
import type { AssetStore } from '../storage/assets.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { ConversationStore } from '../storage/conversations.ts'
import type { SettingsStore } from '../storage/settings.ts'
import type { TurnStore } from '../storage/turns.ts'
import type { AgentRuntime, TurnToRun } from '../turns/agent-runtime.ts'
import { transcriptOf } from '../turns/transcript.ts'
import { hasClaudeSession } from './sessions.ts'
import { isSignedIn } from './status.ts'
import { createTurnEvents } from './turn-events.ts'

/** In letters: what Claude Code learns of a conversation that began without it. */
const earlierRoom = 200_000

export interface ClaudeRuntime extends AgentRuntime {
  /** Undefined where it has not worked yet. */
  commandsIn(folder: string): readonly string[] | undefined
}

/** An agent whose turns the person's own Claude Code works on, with one process for each. */
export function createClaudeRuntime(collaborators: {
  readonly catalog: Catalog
  readonly agents: AgentStore
  readonly conversations: ConversationStore
  readonly turns: TurnStore
  readonly assets: AssetStore
  readonly settings: SettingsStore
  readonly programs: PersonPrograms
}): ClaudeRuntime {
  const { catalog, agents, conversations, turns, assets, settings, programs } = collaborators

  function messageFor({ turn, conversation }: TurnToRun): string {
    const earlier = conversation.nativeId
      ? []
      : transcriptOf(conversation, turns, earlierRoom, turn.position, assets.pathOf)
    const said = earlier.map(({ role, text }) => `${role === 'assistant' ? 'You' : 'The person'}: ${text}`)
    const content = [
      ...(said.length > 0 ? ['What was said before:', ...said, 'What the person says now:'] : []),
      splitLocalAgentMentions(turn.text).message,
      ...turn.attachments.map((asset) => `Attached file: ${assets.pathOf(asset)}`),
    ]
    return JSON.stringify({
      type: 'user',
      message: { role: 'user', content: [{ type: 'text', text: content.filter(Boolean).join('\n\n') }] },
    })
  }

  function argumentsFor({ conversation }: TurnToRun, sessionId: string): string[] {
    const { nativeId, runtime } = conversation
    return [
      ...['-p', '--input-format', 'stream-json', '--output-format', 'stream-json'],
      ...['--verbose', '--include-partial-messages'],
      // Nobody is asked while it works, so what needs a question is declined.
      ...['--permission-mode', 'acceptEdits'],
      ...(nativeId ? ['--resume', nativeId] : ['--session-id', sessionId]),
      ...(runtime.model ? ['--model', runtime.model] : []),
      ...['--append-system-prompt', nameInstructions(agents, conversation)],
      // The person may ask about a file of an earlier message again.
      ...turns.filesIn(conversation.id).flatMap((asset) => ['--add-dir', dirname(assets.pathOf(asset))]),
    ]
  }

  function keepCommands(folder: string, commands: readonly string[] | undefined): void {
    const known = settings.get('claudeCommands')
    if (!commands || known[folder]?.join() === commands.join()) return
    keepForNextTurn(catalog, () => settings.set('claudeCommands', { ...known, [folder]: commands }))
  }

  return {
    commandsIn: (folder) => settings.get('claudeCommands')[folder],

    async run({ conversation, ...rest }, report, signal) {
      const program = await programs.find('claude')
      if (!program) return { status: 'failed' }
      if (!(await isFolder(conversation.folder))) return { status: 'failed', failure: 'native-session-unavailable' }
      const known = conversation.nativeId
      const nativeId = known && (await hasClaudeSession(program.environment, known)) ? known : undefined
      const turnToRun = { ...rest, conversation: { ...conversation, nativeId } }
      signal.throwIfAborted()

      const sessionId = nativeId ?? randomUUID()
      const eventsOf = createTurnEvents()
      let isKept = nativeId !== undefined
      let hasOpened = false
      let isCompleted: boolean | null = null
      const child = spawn(program.path, argumentsFor(turnToRun, sessionId), {
        ...{ cwd: conversation.folder, env: program.environment, stdio: ['pipe', 'pipe', 'ignore'], detached: true },
      })
      const ended = new Promise<void>((resolve) => child.once('close', resolve).once('error', () => resolve()))
      createInterface({ input: child.stdout }).on('line', (json) => {
        const line = object(parseJson(json)) ?? {}
        if (line.subtype === 'init') {
          hasOpened = true
          keepCommands(conversation.folder, listOf(filledText)(line.slash_commands))
        } else if (!isKept && line.type === 'stream_event') {
          // The model answers, so the conversation can be found again.
          isKept = true
          keepForNextTurn(catalog, () => conversations.saveNativeId(conversation.id, sessionId))
        }
        for (const event of eventsOf(line)) reportEvent(report, event)
        if (line.type === 'result') isCompleted = line.is_error !== true && line.subtype === 'success'
      })
      child.stdin.on('error', () => {})
      child.stdin.end(`${messageFor(turnToRun)}\n`)

      const stop = Promise.withResolvers<void>()
      const onAbort = () => stop.resolve()
      signal.addEventListener('abort', onAbort)
      await Promise.race([ended, stop.promise])
      signal.removeEventListener('abort', onAbort)
      if (signal.aborted) {
        child.kill('SIGINT')
        if (!(await endProcess(child, ended))) return { status: 'failed', failure: 'native-cleanup-unconfirmed' }
      }
      // What it has started and left behind.
      killGroup(child, 'SIGKILL')
      if (isCompleted) return { status: 'completed' }
      if (signal.aborted) return { status: 'interrupted' }
      if ((await isSignedIn(program)) === false) return { status: 'failed', failure: 'claude-sign-in' }
      return { status: 'failed', ...(!hasOpened && { failure: 'native-session-unavailable' }) }
    },
  }
}
