import { abortable } from '#shared/abortable.ts'
import { Refusal, required } from '../refusal.ts'
import type { McpServer } from './configuration.ts'
import type { McpServers } from './servers.ts'
import { SignInNeeded } from './sign-in-needed.ts'
import type { SignInStore } from './sign-in-store.ts'

/** The person has gone away, and nobody should find a port that waits for a sign-in. */
const attemptLimitMs = 10 * 60_000

interface Attempt {
  /** `refused`: another server has answered. */
  state: 'pending' | 'connected' | 'refused' | 'failed'
  url: string | undefined
  readonly ending: AbortController
  ended: Promise<void>
}

/** The sign-ins that the person is about to make in their browser. */
export function createSignInAttempts(servers: McpServers, signIns: SignInStore) {
  const attempts = new Map<string, Attempt>()

  async function run(server: McpServer, attempt: Attempt): Promise<void> {
    const signal = AbortSignal.any([attempt.ending.signal, AbortSignal.timeout(attemptLimitMs)])
    try {
      await abortable(signal, () => servers.open(server))
    } catch (need) {
      if (!(need instanceof SignInNeeded) || server.way?.kind !== 'web') throw need
      const { signIn } = await import('./sign-in.ts')
      const { url } = server.way
      signIns.save(url, await signIn(url, need, (address) => (attempt.url = address), signal))
    }
  }

  return {
    /** Answers at once, so that it can be ended while a server keeps silent. */
    async start(serverName: string, attemptId: string): Promise<void> {
      const server = required(
        (await servers.list()).find(({ name }) => name === serverName),
        'This MCP server is no longer in the configuration',
      )
      const attempt: Attempt = {
        state: 'pending',
        url: undefined,
        ending: new AbortController(),
        ended: Promise.resolve(),
      }
      attempts.set(attemptId, attempt)
      attempt.ended = run(server, attempt).then(
        () => void (attempt.state = 'connected'),
        (error: unknown) => void (attempt.state = error instanceof Refusal ? 'refused' : 'failed'),
      )
    },

    read(attemptId: string) {
      const { state, url } = attempts.get(attemptId) ?? { state: 'failed' as const }
      return { state, ...(state === 'pending' && url !== undefined && { url }) }
    },

    async close(attemptId: string): Promise<void> {
      const attempt = attempts.get(attemptId)
      attempts.delete(attemptId)
      attempt?.ending.abort()
      await attempt?.ended
    },
  }
}
