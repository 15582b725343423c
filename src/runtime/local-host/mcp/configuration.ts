import { readFile } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { hasAtMostBytes, isObject } from '#shared/checks.ts'
import { filledText, listOf, object, parseJson, type Reader, recordOf, text } from '#shared/readers.ts'
import { parseWebAddress } from '#shared/web-address.ts'

export interface ProgramServer {
  readonly kind: 'program'
  readonly command: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
  readonly cwd: string
}

export interface WebServer {
  readonly kind: 'web'
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  /** Speaks the older of the two protocols. */
  readonly isOld: boolean
}

export interface McpServer {
  readonly name: string
  /** Null for an entry that cannot be understood: it is shown, and never reached. */
  readonly way: ProgramServer | WebServer | null
}

const largestFile = 1_000_000
const mostServers = 50

/** Numbers and switches are often written without quotes. */
const word: Reader<string> = (value) =>
  typeof value === 'number' || typeof value === 'boolean' ? String(value) : text(value)

const readWords: Reader<Record<string, string>> = (value) => {
  const members = Object.entries(object(value) ?? {}).map(([name, member]) => [name, word(member)])
  return Object.fromEntries(members.filter(([, member]) => member !== undefined)) as Record<string, string>
}

const readProgram = recordOf<{
  readonly command: string
  readonly args?: readonly string[]
  readonly env?: Record<string, string>
  readonly cwd?: string
}>({ command: filledText }, { args: listOf(word), env: readWords, cwd: filledText })

const readWeb = recordOf<{
  readonly url: string
  readonly headers?: Record<string, string>
  readonly type?: string
  readonly transport?: string
}>({ url: filledText }, { headers: readWords, type: text, transport: text })

function wayTo(value: unknown, folder: string): McpServer['way'] {
  const program = readProgram(value)
  if (program) {
    const { command, args = [], env = {}, cwd = folder } = program
    return isAbsolute(cwd) ? { kind: 'program', command, args, env, cwd } : null
  }
  const web = readWeb(value)
  const url = web && parseWebAddress(web.url)
  if (!url) return null
  return { kind: 'web', url: url.href, headers: web.headers ?? {}, isOld: (web.type ?? web.transport) === 'sse' }
}

/** Null for a file that holds no list of servers, or cannot be read. */
export async function readMcpServers(path: string): Promise<readonly McpServer[] | null> {
  const content = await readFile(path, 'utf8').catch(() => null)
  if (content === null || !hasAtMostBytes(content, largestFile)) return null
  const file = object(parseJson(content))
  const servers = object(file?.mcpServers) ?? object(file?.servers)
  if (!servers) return null
  return Object.entries(servers)
    .filter(([name, value]) => name !== '' && !(isObject(value) && value.disabled === true))
    .slice(0, mostServers)
    .map(([name, value]) => ({ name, way: wayTo(value, dirname(path)) }))
}
