import { pause } from '#shared/clock.ts'
import { text } from '#shared/readers.ts'
import type { TurnEnd, TurnReport } from '../turns/agent-runtime.ts'
import type { CodexConnection } from './connection.ts'
import { CodexRefusal } from './peer.ts'
import { stopTurn } from './run-turn.ts'
import { itemsOf, readPages } from './threads.ts'
import { turnEndOf } from './turn-events.ts'

const betweenLooksMs = 1_000
const patienceMs = 20_000

export const unconfirmed: TurnEnd = { status: 'unknown', failure: 'codex-custody-unconfirmed' }

/** The turn that a message of ours has made, wherever the other ones come from. */
async function findTurn(codex: CodexConnection, threadId: string, operationId: string) {
  const params = { threadId, itemsView: 'full', limit: 20 }
  for await (const turns of readPages(codex, 'thread/turns/list', params)) {
    const found = turns.find((turn) => itemsOf(turn).some(({ clientId }) => clientId === operationId))
    if (found) return found
  }
  return null
}

/** Finds out how a turn goes on that a server of the person's keeps working on without us. */
export async function awaitOutcome(
  join: () => Promise<CodexConnection>,
  { threadId, operationId }: { readonly threadId: string; readonly operationId: string },
  report: TurnReport,
  signal: AbortSignal,
): Promise<TurnEnd> {
  let lastSeen = performance.now()
  while (performance.now() - lastSeen < patienceMs) {
    const codex = await join().catch(() => null)
    try {
      const turn = codex && (await findTurn(codex, threadId, operationId))
      if (codex ? !turn : signal.aborted) return unconfirmed
      const end = turn && turnEndOf(turn)
      if (turn && end) {
        const messages = itemsOf(turn).filter(({ type }) => type === 'agentMessage')
        const said = messages.map((message) => text(message.text) ?? '').filter(Boolean)
        if (said.length > 0) report.text(said.join('\n\n'), { replace: true })
        return end
      }
      if (codex && turn) {
        lastSeen = performance.now()
        if (signal.aborted) await stopTurn(codex, threadId, text(turn.id) ?? '')
      }
    } catch (error) {
      if (error instanceof CodexRefusal) return unconfirmed
      // Lost again: the next look tells.
    } finally {
      await codex?.close()
    }
    await pause(betweenLooksMs)
  }
  return unconfirmed
}
