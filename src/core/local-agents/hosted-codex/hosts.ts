import { join } from 'node:path'
import type { HostedCodexScope } from '#bridge/local-agents.ts'
import { digestOf } from '#machine/digest.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import type { ReadCredentials } from '../../service/credentials.ts'
import type { LocalAgentHost } from '../host/handle.ts'
import { hasCatalog } from '../host/start-host.ts'

interface HostsOptions {
  /** Holds a profile for each person and organization. */
  readonly folder: string
  readonly origin: string
  readonly credentials: ReadCredentials
  readonly generation: () => number
  open(profileDirectory: string): Pick<LocalAgentHost, 'host' | 'ensureRunning' | 'shutdown' | 'resume'>
}

/** What the page asked under one sign-in. Nothing of it reaches another one. */
export interface HostedCodexBinding {
  assertCurrent(): void
  /** Starts no host to find out. */
  hasConversations(): Promise<boolean>
  withClient<T>(use: (host: LocalHostRequester) => Promise<T>): Promise<T>
}

const changed = 'The signed-in Orlet workspace changed'

export type HostedCodexHosts = ReturnType<typeof createHostedCodexHosts>

/** Keeps the Codex conversations of cloud agents apart: one host for each sign-in, and only one at a time. */
export function createHostedCodexHosts({ folder, origin, credentials, generation, open }: HostsOptions) {
  let current: { readonly key: string; readonly handle: ReturnType<typeof open> } | null = null
  let closing: Promise<void> | null = null
  let isCloseNeeded = false
  /** Ends all that was bound before. */
  let accepting = new AbortController()

  async function shutDown(handle: ReturnType<typeof open>): Promise<void> {
    try {
      await handle.shutdown(true)
      current = null
      isCloseNeeded = false
    } catch (error) {
      handle.resume()
      throw error
    } finally {
      closing = null
    }
  }

  const closeCurrent = async () => {
    if (current) await (closing ??= shutDown(current.handle))
  }

  return {
    /** Throws unless the page asks for the sign-in that holds now. */
    bind(scope: HostedCodexScope): HostedCodexBinding {
      const session = credentials()
      if (session?.organizationId !== scope.organizationId || scope.generation !== generation())
        throw new Error(changed)
      const signal = AbortSignal.any([session.signal, accepting.signal])

      function assertCurrent(): void {
        if (signal.aborted) throw new Error(changed)
      }
      assertCurrent()
      const key = digestOf(JSON.stringify([origin, session.userId, session.organizationId]))
      const profileDirectory = join(folder, key)

      return {
        assertCurrent,
        async hasConversations() {
          try {
            return current?.key === key || (await hasCatalog(profileDirectory))
          } finally {
            assertCurrent()
          }
        },
        async withClient(use) {
          assertCurrent()
          if (isCloseNeeded) await closeCurrent()
          assertCurrent()
          if (current && current.key !== key) throw new Error(changed)
          current ??= { key, handle: open(profileDirectory) }
          const { handle } = current
          try {
            await handle.ensureRunning()
            assertCurrent()
            return await use(handle.host)
          } finally {
            // What came of it is nothing for whoever is signed in now.
            assertCurrent()
          }
        },
      }
    },

    /** Refuses everything until `resume`. Rejects when the host might still run. */
    async close(): Promise<void> {
      accepting.abort()
      isCloseNeeded ||= current !== null
      await closeCurrent()
    },

    resume(): void {
      if (accepting.signal.aborted) accepting = new AbortController()
    },
  }
}
