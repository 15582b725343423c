import { isAbsolute } from 'node:path'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import type { McpConfigurationState, OpenClawToolsReport } from '#shared/local-agents/records.ts'
import { filledText, nullOr, readWhen, recordOf } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { readMcpServers } from '../mcp/configuration.ts'
import { browserToolName } from '../openclaw/browser-tools.ts'
import { fileTools } from '../openclaw/file-tools.ts'
import { Refusal, required } from '../refusal.ts'
import { unknownConversation } from './conversation-rules.ts'
import { type MethodHandlers, taking } from './method.ts'

const readPath = recordOf<LocalHostInput<'saveMcpConfiguration'>>({ path: nullOr(filledText) }, {})
const readStart = recordOf<LocalHostInput<'startMcpOAuth'>>(
  { threadId: filledText, serverName: filledText, attemptId: filledText },
  {},
)
const readAttempt = recordOf<LocalHostInput<'readMcpOAuth'>>({ attemptId: filledText }, {})
const readThread = recordOf<LocalHostInput<'openClawTools'>>({ threadId: filledText }, {})
const isKey = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
const readKey = recordOf<LocalHostInput<'unlockMcpSignIns'>>({ key: readWhen(isKey) }, {})

type McpMethod =
  | 'mcpConfiguration'
  | 'saveMcpConfiguration'
  | 'startMcpOAuth'
  | 'readMcpOAuth'
  | 'closeMcpOAuth'
  | 'unlockMcpSignIns'
  | 'openClawTools'

export function createMcpMethods(host: Host): Pick<MethodHandlers, McpMethod> {
  const { catalog, conversations, settings, mcp } = host

  async function configuration(): Promise<McpConfigurationState | null> {
    const path = settings.get('mcpConfiguration')
    return path === null ? null : { path, servers: (await mcp.servers.list()).map(({ name }) => name) }
  }

  return {
    mcpConfiguration: configuration,

    saveMcpConfiguration: taking(readPath, async ({ path }) => {
      if (path !== null && !isAbsolute(path)) throw new Refusal('Choose an MCP configuration file')
      const servers = path === null ? [] : await readMcpServers(path)
      if (!servers) throw new Refusal('This file names no MCP servers. Choose a JSON file with "mcpServers".')
      catalog.change(() => settings.set('mcpConfiguration', path))
      mcp.signIns.keepOnly(new Set(servers.flatMap(({ way }) => (way?.kind === 'web' ? [way.url] : []))))
      // Nobody needs to wait until the programs of the old file have ended.
      void mcp.servers.close()
      return configuration()
    }),

    startMcpOAuth: taking(readStart, async ({ threadId, serverName, attemptId }) => {
      required(conversations.find(threadId), unknownConversation)
      await mcp.attempts.start(serverName, attemptId)
      return null
    }),
    readMcpOAuth: taking(readAttempt, ({ attemptId }) => mcp.attempts.read(attemptId)),
    closeMcpOAuth: taking(readAttempt, async ({ attemptId }) => {
      await mcp.attempts.close(attemptId)
      return null
    }),
    unlockMcpSignIns: taking(readKey, ({ key }) => {
      mcp.signIns.unlock(Buffer.from(key, 'hex'))
      return null
    }),

    openClawTools: taking(readThread, async (): Promise<OpenClawToolsReport> => ({
      tools: [...fileTools.map(({ name }) => name), browserToolName],
      ...(await mcp.servers.report()),
    })),
  }
}
