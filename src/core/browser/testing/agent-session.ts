import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { startHttpServer } from '../../testing/http-server.ts'
import type { BrowserConnection } from '../person/command-work.ts'
import { connectPersonBrowser } from '../person/connect-browser.ts'
import type { UserBrowserConfirmRequest } from '../person/questions.ts'
import { createUserBrowserSession } from '../person/session.ts'
import type { PersonBrowser } from './person-browser.ts'

interface Answer {
  readonly ok: boolean
  readonly code?: string
  readonly error?: string
  // Each command answers something else.
  // oxlint-disable-next-line typescript/no-explicit-any
  readonly result: any
}

interface Call {
  readonly agent?: string
  readonly access?: string
}

/** Agents at work in a person's browser, whose answers a test gives. */
export function startAgentSession({ configFolder, context }: PersonBrowser) {
  const asked: UserBrowserConfirmRequest[] = []
  const person: { answer(request: UserBrowserConfirmRequest, signal: AbortSignal): Promise<boolean> } = {
    answer: async () => true,
  }
  let connection: BrowserConnection | null = null
  const session = createUserBrowserSession({
    connect: async () =>
      (connection = await connectPersonBrowser([{ name: 'Chromium', dir: join(configFolder, 'chromium') }])),
    confirm(request, signal) {
      asked.push(request)
      return person.answer(request, signal)
    },
    notify: () => undefined,
  })
  onTestFinished(() => void session.close())
  const act = async (command: string, args: object = {}, { agent = 'Juniper', access = 'agent_tabs' }: Call = {}) =>
    (await session.execute({
      id: 'operation',
      command,
      arguments: { ...args },
      agent: { id: `agent_${agent}`, name: agent },
      conversation_id: 'conversation',
      user_browser_access: access,
    })) as Answer
  return {
    ...{ session, asked, person, act },
    /** As when the application is killed. */
    drop: () => connection?.cdp.close(),
    /** Opens a page for the agent. The person sees it too. */
    async open(url: string): Promise<{ readonly tab_id: string; readonly page: Page }> {
      const arriving = context.waitForEvent('page')
      const { result } = await act('open', { url })
      return { tab_id: result.tab_id, page: await arriving }
    },
  }
}

/** Serves whatever the address asks for. */
export async function startPages(): Promise<(markup: string) => string> {
  const origin = await startHttpServer((request, response) => {
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    response.end(new URL(request.url!, 'http://localhost').searchParams.get('markup'))
  })
  return (markup) => `${origin}/?${new URLSearchParams({ markup }).toString()}`
}
