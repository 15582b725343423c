import type { ServerResponse } from 'node:http'
import { readBody } from '#machine/own-server.ts'
import { hasAtMostBytes, isObject } from '#shared/checks.ts'
import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import type { ReadCredentials } from '../service/credentials.ts'
import type { LocalBrowserAction, LocalSide } from '../web-views/local-side.ts'
import { type LoopbackServer, startLoopbackServer } from './loopback-server.ts'

const path = '/desktop-browser'
const largestBody = 160_000
const idPattern = /^[0-9a-f-]{36}$/i

function readAction(command: unknown): LocalBrowserAction {
  if (isObject(command)) {
    const { action, url } = command
    if (action === 'read') return { action }
    if (action === 'navigate' && typeof url === 'string' && url.length <= 4096) return { action, url }
  }
  throw new Error('Invalid Local browser action')
}

const isId = (value: unknown): value is string => typeof value === 'string' && idPattern.test(value)

function answerJson(response: ServerResponse, status: number, body: unknown, headers = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))
}

/** A broken text and a failure of the system say nothing that the agent could use. */
function reasonOf(error: unknown): string {
  const isTechnical = error instanceof SyntaxError || (error as NodeJS.ErrnoException).code !== undefined
  return !isTechnical && error instanceof Error ? error.message : 'Invalid Local coordination request'
}

/** Lets the agent of a Local conversation into the page that stands beside it, while it does. */
export interface BrowserCoordination {
  /** For a message of this conversation; undefined while no page stands beside it. */
  endpointFor(threadId: string): Promise<DesktopBrowserEndpoint | undefined>
  close(): void
}

export function createBrowserCoordination(
  pages: LocalSide,
  credentials: ReadCredentials,
  /** Whether the person's own browser answers its remote debugging there. */
  isDebugging: (url: string) => Promise<boolean>,
): BrowserCoordination {
  let shared: Promise<LoopbackServer> | null = null

  async function checkPage(url: string): Promise<void> {
    if (await isDebugging(url))
      throw new Error('That is the browser’s own remote debugging, which agents may not open.')
  }

  function listen(): Promise<LoopbackServer> {
    const session = credentials()
    return startLoopbackServer({
      path,
      requestTimeoutMs: 5_000,
      refuseOrigin: true,
      unavailable: 'Local coordination listener is unavailable',
      async answer(request, response) {
        if (request.method !== 'POST') {
          response.writeHead(405, { allow: 'POST' }).end()
          return
        }
        const content = await readBody(request, largestBody)
        if (!content) {
          return answerJson(response, 413, { error: 'Local tool request is too large' }, { connection: 'close' })
        }
        const body: unknown = JSON.parse(content.toString())
        const { threadId, opening, command } = isObject(body) ? body : {}
        if (!isId(threadId) || !isId(opening)) throw new Error('Invalid Local browser conversation')
        const action = readAction(command)
        if (session?.signal.aborted) throw new Error('Desktop sign-in changed')
        if (action.action === 'navigate') await checkPage(action.url)
        const result = await pages.localAction(threadId, opening, action)
        // A page may have led there by itself.
        if ('url' in result) await checkPage(result.url)
        answerJson(response, 200, { result })
      },
      failed: (error, response) => answerJson(response, 400, { error: reasonOf(error) }),
    })
  }

  return {
    async endpointFor(threadId) {
      const opening = hasAtMostBytes(threadId, 256) ? pages.localOpening(threadId) : null
      if (opening === null) return undefined
      const listener = (shared ??= listen())
      try {
        const { port, token } = await listener
        const isCurrent = shared === listener && pages.localOpening(threadId) === opening
        return isCurrent ? { port, token, opening } : undefined
      } catch {
        // The message matters more than the page beside it.
        if (shared === listener) shared = null
        return undefined
      }
    },
    close() {
      const listener = shared
      shared = null
      void listener?.then((server) => server.close()).catch(() => undefined)
    },
  }
}
