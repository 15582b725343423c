import { abortable } from '#shared/abortable.ts'
import { pause } from '#shared/clock.ts'
import type { InferenceConnection, LocalAsset } from '#shared/local-agents/records.ts'
import type { CodexServer } from '../codex/server.ts'
import type { ConnectionStore, OpenConnection } from '../inference/connections.ts'
import type { McpServers } from '../mcp/servers.ts'
import type { AgentStore } from '../storage/agents.ts'
import type { AssetStore } from '../storage/assets.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import type { TurnStore } from '../storage/turns.ts'
import type { AgentRuntime, TurnEnd, TurnReport, TurnToRun } from '../turns/agent-runtime.ts'
import { type Answer, askPatiently, createReply } from './answer.ts'
import { failureCode, problemOf } from './failures.ts'
import { askCodex } from './codex-model.ts'
import { buildModelInput, type InputMessage, pictureBytes } from './model-input.ts'
import { LostAnswer, ModelRefusal } from './model-stream.ts'
import { calledSkills, findProjectSkills } from './project-skills.ts'
import type { Computer } from './computer.ts'
import { type AgentTools, offerTools } from './tools.ts'

const mostSteps = 30
/** In letters. Models with less room are asked again with less of the conversation. */
const earlierTextSizes = [400_000, 80_000, 16_000, 0]
/** Codex itself shortens what its model has no room for. */
const codexEarlierText = 400_000
/** The application passes on 4 MB to the hosted models, texts included. */
const hostedPictures = 2_000_000
const otherPictures = 15_000_000
/** A sign-out cuts the line a moment before it takes the key back. */
const lockDelayMs = 1_000

const disconnected: TurnEnd = { status: 'failed', failure: 'inference-disconnected' }

type InputItem =
  | InputMessage
  | { readonly type: 'function_call'; readonly call_id: string; readonly name: string; readonly arguments: string }
  | { readonly type: 'function_call_output'; readonly call_id: string; readonly output: string }

/** Most servers decline at once, and some amid their answer. */
const mayBeTooMuch = (error: unknown): boolean =>
  error instanceof ModelRefusal &&
  (error.status === 400 || error.status === 413 || error.code === 'context_length_exceeded')

/** In letters: what every model has room for. */
const shortOutput = 2_000

const longestOutput = (input: readonly InputItem[]): number =>
  Math.max(0, ...input.map((item) => ('output' in item ? item.output.length : 0)))

/** Without the longest answers of tools, or null when they are all short. A part of a file might be taken for the whole. */
function withLessOutput(input: readonly InputItem[]): readonly InputItem[] | null {
  const longest = longestOutput(input)
  if (longest <= shortOutput) return null
  return input.map((item) =>
    'output' in item && item.output.length > Math.max(longest / 2, shortOutput)
      ? { ...item, output: `You have no room for this answer. It has ${item.output.length} letters.` }
      : item,
  )
}

const pictureRoom = ({ mode, vision }: Pick<InferenceConnection, 'mode' | 'vision'>) =>
  vision ? (mode === 'quillmar' ? hostedPictures : otherPictures) : 0

/** Why these files cannot go to the model, or null. */
export function pictureRefusal(connection: InferenceConnection | null, files: readonly LocalAsset[]): string | null {
  const room = connection ? pictureRoom(connection) : 0
  if (room === 0 || pictureBytes(files) <= room) return null
  return `Send pictures of at most ${room / 1_000_000} MB together`
}

async function instructionsFor(name: string, conversation: StoredConversation, message: string): Promise<string> {
  const { folder, instructions } = conversation
  const called = calledSkills(message)
  const skills = called.size > 0 ? (await findProjectSkills(folder)).filter((skill) => called.has(skill.name)) : []
  return [
    `You are ${name}, an agent on this person's own computer. You work with them on the project in ${folder}. ` +
      'You can change its files, and run no commands.',
    instructions,
    ...skills.map((skill) => `The person asks you to work by the skill "${skill.name}":\n\n${skill.content}`),
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** An agent that has a model behind a connection, and the tools that we give it. */
export function createOpenClawRuntime(collaborators: {
  readonly agents: AgentStore
  readonly connections: ConnectionStore
  readonly turns: TurnStore
  readonly assets: AssetStore
  readonly codex: CodexServer
  readonly servers: Pick<McpServers, 'file' | 'usable'>
  readonly computer: Computer
}): AgentRuntime {
  const { agents, connections, turns, assets, codex, servers, computer } = collaborators

  async function toolsFor(
    { turn, conversation, desktopBrowser }: TurnToRun,
    connection: Pick<InferenceConnection, 'mode' | 'vision'>,
    signal: AbortSignal,
  ): Promise<AgentTools> {
    const usable = await abortable(signal, () => Promise.all([computer.usable(conversation), servers.usable()]))
    const project = { folder: conversation.folder, mcpFile: servers.file() }
    // The person's own pictures take the rest.
    return offerTools(turn.threadId, project, desktopBrowser, usable.flat(), pictureRoom(connection) / 2)
  }

  async function workThroughCodex(
    turnToRun: TurnToRun,
    connection: InferenceConnection,
    report: TurnReport,
    signal: AbortSignal,
  ): Promise<TurnEnd> {
    const { turn, conversation } = turnToRun
    const name = agents.find(conversation.agentId)?.name ?? conversation.name
    const instructions = await instructionsFor(name, conversation, turn.text)
    const earlier = turns.answeredBefore(turn.threadId, turn.position)
    const room = { earlierText: codexEarlierText, pictures: pictureRoom(connection) }
    const { input } = await buildModelInput(turn, earlier, conversation.imported, room, assets.pathOf)
    const tools = await toolsFor(turnToRun, connection, signal)
    return askCodex(codex, { model: connection.model, instructions, input, tools, report, signal })
  }

  async function work(
    turnToRun: TurnToRun,
    open: () => OpenConnection,
    report: TurnReport,
    signal: AbortSignal,
  ): Promise<TurnEnd> {
    const { turn, conversation } = turnToRun
    const reply = createReply(report)
    const name = agents.find(conversation.agentId)?.name ?? conversation.name
    const instructions = await instructionsFor(name, conversation, turn.text)
    const tools = await toolsFor(turnToRun, open(), signal)
    const ask = (input: readonly InputItem[]) =>
      askPatiently({ open, body: { instructions, input, tools: tools.definitions }, reply, report, signal })

    function readEarlier(lengthBefore = Infinity) {
      const earlierText = earlierTextSizes.find((size) => size < lengthBefore)!
      const earlier = turns.answeredBefore(turn.threadId, turn.position)
      const room = { earlierText, pictures: pictureRoom(open()) }
      return buildModelInput(turn, earlier, conversation.imported, room, assets.pathOf)
    }

    let said = await readEarlier()
    /** What the model has called, and the answers. */
    let used: readonly InputItem[] = []
    /** Only what a tool showed last: older looks at a screen say nothing any more. */
    let pictures: readonly string[] = []

    /** Whichever is longer gives way: what was said before, or the longest answers of tools. False when both are short. */
    async function makeRoom(): Promise<boolean> {
      const less = longestOutput(used) > said.earlierLength ? withLessOutput(used) : null
      if (less) used = less
      else if (said.earlierLength > 0) said = await readEarlier(said.earlierLength)
      else return false
      return true
    }

    async function goOn(): Promise<Answer> {
      const content = pictures.map((image_url) => ({ type: 'input_image', image_url }) as const)
      try {
        return await ask([...said.input, ...used, ...(content.length > 0 ? [{ role: 'user', content } as const] : [])])
      } catch (error) {
        if (!mayBeTooMuch(error) || !(await makeRoom())) throw error
        reply.takeBackAnswer()
        return goOn()
      }
    }

    let answer = await goOn()
    for (let step = 1; answer.calls.length > 0 && !answer.isCut; step++) {
      if (step === mostSteps) return { status: 'failed', failure: 'output-limit' }
      reply.endMessage()
      const items: InputItem[] = answer.text ? [{ role: 'assistant', content: answer.text }] : []
      for (const [place, call] of answer.calls.entries()) {
        // Some servers begin to count anew with each answer.
        const shown = { id: `${step}.${place}`, name: tools.nameOf(call.name) }
        report.tool({ ...shown, status: 'running' })
        const { isDone, output, pictures: seen = [] } = await tools.use(call, signal)
        if (seen.length > 0) pictures = seen
        report.tool({ ...shown, status: isDone ? 'completed' : 'failed' })
        items.push(
          { type: 'function_call', call_id: call.id, name: call.name, arguments: call.arguments },
          { type: 'function_call_output', call_id: call.id, output },
        )
      }
      used = [...used, ...items]
      answer = await goOn()
    }
    return answer.isCut ? { status: 'failed', failure: 'output-limit' } : { status: 'completed' }
  }

  return {
    async run(turnToRun, report, signal) {
      const connection = connections.find(turnToRun.conversation.runtime.inferenceConnectionId ?? '')
      if (!connection) return disconnected
      if (connection.mode === 'codex') return workThroughCodex(turnToRun, connection, report, signal)
      const { id, mode } = connection
      const isLocked = () => connections.open(id) === null
      const open = () => {
        const opened = connections.open(id)
        if (!opened) throw new Error('The connection is locked')
        return opened
      }
      try {
        return await work(turnToRun, open, report, signal)
      } catch (error) {
        signal.throwIfAborted()
        if (error instanceof ModelRefusal) return { status: 'failed', failure: failureCode(mode, problemOf(error)) }
        if (mode === 'quillmar' && !isLocked()) await pause(lockDelayMs, signal)
        if (!connections.find(id)) return disconnected
        if (isLocked()) return { status: 'failed', failure: failureCode(mode, 'locked') }
        if (error instanceof LostAnswer) return { status: 'failed', failure: failureCode(mode, 'unreachable') }
        throw error
      }
    },
  }
}
