import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import { object } from '#shared/readers.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { isFolder, keepForNextTurn, nameInstructions } from '../native/turn-preparation.ts'
import type { AgentStore } from '../storage/agents.ts'
import type { AssetStore } from '../storage/assets.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { ConversationStore, StoredConversation } from '../storage/conversations.ts'
import type { StoredTurn, TurnStore } from '../storage/turns.ts'
import type { AgentRuntime, TurnEnd, TurnReport, TurnToRun } from '../turns/agent-runtime.ts'
import { pictureType } from '../turns/pictures.ts'
import { transcriptOf } from '../turns/transcript.ts'
import { type CodexConnection, joinCodexAt, joinRunningCodex } from './connection.ts'
import { failed, runManaged } from './managed-turn.ts'
import { awaitOutcome, unconfirmed } from './outcome.ts'
import { runTurn, UnstoppedTurn } from './run-turn.ts'
import type { CodexServer } from './server.ts'
import { isSignedOut } from './status.ts'
import { isSessionLost, openThread } from './threads.ts'
import type { CodexTraces } from './traces.ts'

/** In letters: what Codex learns of a conversation that began without it. */
const earlierRoom = 200_000

/** An agent whose turns the person's own Codex works on. */
export function createCodexRuntime(collaborators: {
  readonly catalog: Catalog
  readonly agents: AgentStore
  readonly conversations: ConversationStore
  readonly turns: TurnStore
  readonly assets: AssetStore
  readonly programs: PersonPrograms
  readonly server: CodexServer
  readonly traces: CodexTraces
}): AgentRuntime {
  const { catalog, agents, conversations, turns, assets, programs, server, traces } = collaborators
  const joinRunning = async () => joinRunningCodex(await programs.environment())

  /** How to reach the server that has the conversation open; null when it is one of our own. */
  function joinerOf({ relay, runtime }: StoredConversation): (() => Promise<CodexConnection>) | null {
    if (relay && relay !== 'asked') return () => joinCodexAt(relay.socket)
    return runtime.appServer === 'running' ? joinRunning : null
  }

  /** Null when a file cannot be read: Codex would go on without it. */
  async function inputOf({ text, attachments }: StoredTurn): Promise<readonly object[] | null> {
    const files = attachments.map((asset) => ({ path: assets.pathOf(asset), isPicture: pictureType(asset) }))
    const readable = await Promise.allSettled(files.map(({ path }) => access(path, constants.R_OK)))
    if (readable.some(({ status }) => status === 'rejected')) return null
    const others = files.filter(({ isPicture }) => !isPicture).map(({ path }) => `Attached file: ${path}`)
    const said = [splitLocalAgentMentions(text).message, ...others].filter(Boolean).join('\n\n')
    return [
      ...(said ? [{ type: 'text', text: said, text_elements: [] }] : []),
      ...files.filter(({ isPicture }) => isPicture).map(({ path }) => ({ type: 'localImage', path })),
    ]
  }

  async function work(
    codex: CodexConnection,
    { turn, conversation }: TurnToRun,
    input: readonly object[],
    report: TurnReport,
    signal: AbortSignal,
    onOpen?: (threadId: string) => void,
  ): Promise<TurnEnd | null> {
    const { threadId, turnRights } = await openThread(codex, conversation, {
      instructions: nameInstructions(agents, conversation),
      earlier: () => transcriptOf(conversation, turns, earlierRoom, turn.position, assets.pathOf),
    })
    onOpen?.(threadId)
    const { model } = conversation.runtime
    return runTurn(codex, {
      ...{ threadId, report, signal },
      params: { ...turnRights, ...(model && { model }), clientUserMessageId: turn.id, input },
      onBegin: (nativeTurnId) =>
        keepForNextTurn(catalog, () => {
          conversations.saveNativeId(conversation.id, threadId)
          turns.saveNativeId(turn, nativeTurnId)
        }),
    })
  }

  /** Finds out how a turn ends on a server that goes on without us. */
  async function outcomeOf(
    join: () => Promise<CodexConnection>,
    { turn, conversation }: TurnToRun,
    threadId: string,
    report: TurnReport,
    signal: AbortSignal,
  ): Promise<TurnEnd> {
    const end = await awaitOutcome(join, { threadId, operationId: turn.id }, report, signal)
    if (end !== unconfirmed || !conversation.relay) return end
    // The device service ends that server together with its turns.
    const codex = await join().catch(() => null)
    await codex?.close()
    return codex ? end : { status: 'interrupted' }
  }

  /** On a server that others work with too. */
  async function runShared(
    join: () => Promise<CodexConnection>,
    turnToRun: TurnToRun,
    input: readonly object[],
    report: TurnReport,
    signal: AbortSignal,
  ): Promise<TurnEnd> {
    const { nativeId, relay } = turnToRun.conversation
    const codex = await join().catch(() => null)
    if (!codex) return relay ? failed('codex-relay-unavailable') : { status: 'failed' }
    let threadId = ''
    try {
      if (isSignedOut(await codex.call('account/read'))) return failed('codex-sign-in')
      const { thread } = nativeId ? await codex.call('thread/read', { threadId: nativeId }) : {}
      // Another message would join what runs there.
      if (object(object(thread)?.status)?.type === 'active') return failed('codex-thread-busy')
      const end = await work(codex, turnToRun, input, report, signal, (id) => (threadId = id))
      if (end) return end
    } catch (error) {
      if (isSessionLost(error)) return failed('native-session-unavailable')
      if (error instanceof UnstoppedTurn) return unconfirmed
      throw error
    } finally {
      await codex.close()
    }
    return outcomeOf(join, turnToRun, threadId, report, signal)
  }

  return {
    async run(turnToRun, report, signal) {
      const { turn, conversation } = turnToRun
      const input = await inputOf(turn)
      if (!input) return failed('codex-input-unavailable')
      // Codex takes one that is missing, and then nothing works.
      if (!(await isFolder(conversation.folder))) return failed('native-session-unavailable')
      const join = joinerOf(conversation)
      if (join) return runShared(join, turnToRun, input, report, signal)
      await traces.expectIn([...new Set([conversation.folder, '/tmp', tmpdir()])])
      return runManaged(server, signal, (codex) => work(codex, turnToRun, input, report, signal))
    },

    // A server of our own has ended with us; the person's went on.
    outlives: (conversation) => joinerOf(conversation) !== null && conversation.nativeId !== undefined,
    recover: (turnToRun, report, signal) => {
      const { conversation } = turnToRun
      return outcomeOf(joinerOf(conversation)!, turnToRun, conversation.nativeId!, report, signal)
    },
  }
}
