import { randomUUID } from 'node:crypto'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import { ignoreFailure } from '../../ignore-failure.ts'

interface Attempt {
  readonly id: string
  /** Settles when the host has begun, or failed to. */
  readonly started: Promise<unknown>
  /** The sign-in page is opened once. */
  opened: Promise<void> | null
}

export interface McpSignIns {
  /** Gives the id of the attempt, before the host knows of it. */
  start(threadId: string, serverName: string): string
  /** `pending`, or how the attempt has ended. */
  read(attemptId: string): Promise<string>
  /** Ends the attempt, or the current one. */
  close(attemptId?: string): Promise<void>
}

/** A person signs in at one MCP server at a time, in their own browser. */
export function createMcpSignIns(
  host: LocalHostRequester,
  openAddress: (address: string) => Promise<void>,
): McpSignIns {
  let current: Attempt | null = null
  let closing: Promise<void> = Promise.resolve()

  function checkPage(address: string): string {
    const url = parseWebAddress(address)
    if (url?.protocol !== 'https:') throw new Error('Invalid MCP sign-in URL')
    return url.href
  }

  function close(attemptId = current?.id): Promise<void> {
    if (!current || current.id !== attemptId) return closing
    const { id, started } = current
    current = null
    const end = async () => {
      // It may have begun although the answer was lost.
      await started.catch(() => undefined)
      await host.request('closeMcpOAuth', { attemptId: id }).catch(() => undefined)
    }
    closing = end()
    return closing
  }

  async function look(attempt: Attempt): Promise<string> {
    const isCurrent = () => current === attempt
    await attempt.started
    if (!isCurrent()) return 'failed'
    const { state, url } = await host.request('readMcpOAuth', { attemptId: attempt.id })
    if (!isCurrent()) return 'failed'
    if (state !== 'pending') {
      ignoreFailure(close(attempt.id))
      return state
    }
    if (url !== undefined) await (attempt.opened ??= openAddress(checkPage(url)))
    return isCurrent() ? 'pending' : 'failed'
  }

  return {
    start(threadId, serverName) {
      if (current) throw new Error('Finish the current MCP sign-in first')
      const id = randomUUID()
      const before = closing
      const attempt: Attempt = {
        id,
        opened: null,
        started: before.then(async () => {
          if (current === attempt) await host.request('startMcpOAuth', { threadId, serverName, attemptId: id })
        }),
      }
      ignoreFailure(attempt.started)
      current = attempt
      return id
    },
    async read(attemptId) {
      const attempt = current
      if (attempt?.id !== attemptId) return 'failed'
      try {
        return await look(attempt)
      } catch {
        ignoreFailure(close(attempt.id))
        return 'failed'
      }
    },
    close,
  }
}
