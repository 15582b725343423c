import { readFile, stat } from 'node:fs/promises'
import { connect } from 'node:net'
import type { BrowserConnection } from './command-work.ts'
import { type BrowserProfileLocation, findDevToolsEndpoints } from './profiles.ts'
import { isOpenPage } from './web-pages.ts'

const listenTimeoutMs = 2_000

function isListening(endpoint: string): Promise<boolean> {
  const { hostname, port } = new URL(endpoint)
  return new Promise((resolve) => {
    const socket = connect({ host: hostname, port: Number(port || 80), timeout: listenTimeoutMs })
    const end = (isThere: boolean) => () => {
      resolve(isThere)
      socket.destroy()
    }
    socket.once('connect', end(true))
    socket.once('timeout', end(false))
    socket.once('error', end(false))
  })
}

const files = {
  readFile: (path: string) => readFile(path, 'utf8'),
  modifiedAt: async (path: string) => (await stat(path)).mtimeMs,
}

/** The browsers of this person that have their remote debugging on. */
export const findPersonBrowsers = (profiles: readonly BrowserProfileLocation[]) =>
  findDevToolsEndpoints({ profiles, ...files, isListening })

/** Whether an address leads to the remote debugging of one of them, which no agent may see. */
export const leadsToDebugging = async (profiles: readonly BrowserProfileLocation[], url: string): Promise<boolean> =>
  (await findPersonBrowsers(profiles)).some(({ endpoint }) => !isOpenPage(url, endpoint))

export async function connectPersonBrowser(
  profiles: readonly BrowserProfileLocation[],
): Promise<BrowserConnection | null> {
  const [found] = await findPersonBrowsers(profiles)
  if (!found) return null
  // Few people lend their browser, so that its client is no part of the start.
  const { connectCdp } = await import('./devtools-client.ts')
  return { ...found, cdp: await connectCdp(found.endpoint) }
}
