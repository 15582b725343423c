import { pause } from '#shared/clock.ts'
import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { ConversationStore } from '../storage/conversations.ts'
import type { StoredTurn, TurnState, TurnStore } from '../storage/turns.ts'
import type { AgentRuntimes, TurnEnd } from './agent-runtime.ts'
import { createTurnReport } from './turn-report.ts'

const retryWriteMs = 5_000

interface RunningTurn {
  readonly id: string
  readonly stopping: AbortController
  readonly ended: Promise<void>
}

export interface TurnRunner {
  /** Begins what waits in the conversation, one turn after another. */
  advance(threadId: string): void
  /** Takes up a turn that an earlier process has begun, or notes that it has ended with that process. */
  recover(turn: StoredTurn): void
  /** Lets a turn use the page beside the conversation. Forgotten with the process. */
  lendBrowser(operationId: string, browser: DesktopBrowserEndpoint): void
  /** Settles when the turn has ended; one that has not begun never does. */
  stop(operationId: string): Promise<void>
  /** Stops what runs in the conversations. */
  stopAll(threadIds?: readonly string[]): Promise<void>
  isWorking(): boolean
}

export function createTurnRunner(collaborators: {
  readonly catalog: Catalog
  readonly turns: TurnStore
  readonly conversations: ConversationStore
  readonly runtimes: AgentRuntimes
}): TurnRunner {
  const { catalog, turns, conversations, runtimes } = collaborators
  const running = new Map<string, RunningTurn>()
  const browsers = new Map<string, DesktopBrowserEndpoint>()
  let isClosed = false

  async function work(turn: StoredTurn, stopping: AbortController): Promise<TurnEnd> {
    const report = createTurnReport(turn.id, (event) => {
      try {
        catalog.append(() => turns.addEvent(turn, event))
      } catch (error) {
        // A reply that cannot be kept is not worth paying for.
        stopping.abort(error)
      }
    })
    try {
      // Gone with its agent, or damaged, it must not end the work of the others.
      const conversation = conversations.find(turn.threadId)!
      const runtime = runtimes[conversation.runtime.kind]
      const turnToRun = { turn, conversation, desktopBrowser: browsers.get(turn.id) ?? null }
      if (turn.status === 'running') return await runtime.recover!(turnToRun, report, stopping.signal)
      return await runtime.run(turnToRun, report, stopping.signal)
    } catch (error) {
      if (stopping.signal.aborted) return { status: 'interrupted' }
      console.error(error)
      return { status: 'failed' }
    } finally {
      report.flush()
    }
  }

  /**
   * A full disk must not leave a turn that seems to run for ever. False when the host ends before it is written, or when
   * the turn has ended meanwhile: stopped, withdrawn with its routine, or deleted with its agent.
   */
  async function persist(turn: StoredTurn, state: TurnState): Promise<boolean> {
    for (;;) {
      try {
        return catalog.change(() => {
          const status = turns.find(turn.id)?.status
          const isOpen = status === 'queued' || status === 'running'
          if (isOpen) turns.setState(turn, state)
          return isOpen
        })
      } catch (error) {
        console.error(error)
        if (isClosed) return false
        await pause(retryWriteMs)
      }
    }
  }

  async function run(turn: StoredTurn, stopping: AbortController): Promise<void> {
    // Written first: after a crash nobody may ask the model a second time.
    if (await persist(turn, { status: 'running' })) await persist(turn, await work(turn, stopping))
    browsers.delete(turn.id)
    running.delete(turn.threadId)
    advance(turn.threadId)
  }

  function begin(turn: StoredTurn): void {
    const stopping = new AbortController()
    running.set(turn.threadId, { id: turn.id, stopping, ended: run(turn, stopping) })
  }

  function advance(threadId: string): void {
    if (isClosed || running.has(threadId)) return
    const turn = turns.nextQueued(threadId)
    if (turn) begin(turn)
  }

  function isAlive({ threadId }: StoredTurn): boolean {
    try {
      const conversation = conversations.find(threadId)!
      return runtimes[conversation.runtime.kind].outlives?.(conversation) ?? false
    } catch (error) {
      // A damaged conversation must not keep the others from their agents.
      console.error(error)
      return false
    }
  }

  async function stopRunning(chosen: (turn: RunningTurn, threadId: string) => boolean): Promise<void> {
    const stopped = [...running].filter(([threadId, turn]) => chosen(turn, threadId)).map(([, turn]) => turn)
    for (const { stopping } of stopped) stopping.abort()
    await Promise.all(stopped.map(({ ended }) => ended))
  }

  return {
    advance,
    recover(turn) {
      if (isAlive(turn)) begin(turn)
      else void persist(turn, { status: 'interrupted' })
    },
    lendBrowser: (operationId, browser) => void browsers.set(operationId, browser),
    async stop(operationId) {
      const turn = turns.find(operationId)
      if (turn?.status === 'queued') catalog.change(() => turns.setState(turn, { status: 'interrupted' }))
      else await stopRunning(({ id }) => id === operationId)
    },
    async stopAll(threadIds) {
      isClosed ||= threadIds === undefined
      await stopRunning((_, threadId) => threadIds?.includes(threadId) ?? true)
    },
    isWorking: () => running.size > 0,
  }
}
