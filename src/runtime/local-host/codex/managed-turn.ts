import type { TurnEnd } from '../turns/agent-runtime.ts'
import type { CodexConnection } from './connection.ts'
import { UnstoppedTurn } from './run-turn.ts'
import { type CodexServer, MissingProgram } from './server.ts'
import { isSignedOut } from './status.ts'
import { isSessionLost } from './threads.ts'

export const failed = (failure: string): TurnEnd => ({ status: 'failed', failure })

/** Works on a turn with the process that all conversations share, and says how it ends when that fails. */
export async function runManaged(
  server: CodexServer,
  signal: AbortSignal,
  work: (codex: CodexConnection) => Promise<TurnEnd | null>,
): Promise<TurnEnd> {
  try {
    const end = await server.use(async (codex) => {
      // Signed out, a turn would not end for minutes.
      if (!isSignedOut(await codex.call('account/read'))) return work(codex)
      server.renew()
      return failed('codex-sign-in')
    })
    return end ?? { status: signal.aborted ? 'interrupted' : 'failed' }
  } catch (error) {
    if (isSessionLost(error)) return failed('native-session-unavailable')
    if (error instanceof MissingProgram) return { status: 'failed' }
    if (!(error instanceof UnstoppedTurn)) throw error
    return (await server.close()) ? { status: 'interrupted' } : failed('native-cleanup-unconfirmed')
  }
}
