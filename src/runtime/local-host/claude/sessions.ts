import { open, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { JsonObject } from '#shared/checks.ts'
import type { LocalImportedMessage, NativeConversation } from '#shared/local-agents/records.ts'
import { filledText, object, parseJson, text } from '#shared/readers.ts'
import type { Environment } from '../native/person-environment.ts'
import { blocksOf } from './turn-events.ts'

const mostSessions = 100
const headBytes = 64 * 1024
const largestSession = 200 * 1024 * 1024

/** Where Claude Code keeps what belongs to the person. */
export const claudeFolder = ({ CLAUDE_CONFIG_DIR, HOME = homedir() }: Environment): string =>
  CLAUDE_CONFIG_DIR ?? join(HOME, '.claude')

const linesOf = (content: string): readonly JsonObject[] =>
  content
    .split('\n')
    .map((line) => object(parseJson(line)))
    .filter((line) => line !== undefined)

/** What the program itself puts into the person's messages: `<command-name>`, `<ide_selection>` and others. */
const isFromProgram = (message: string) => /^<[a-z]+[-_][a-z_-]+>/.test(message)

/** What somebody has said. Lines of helpers, of tools and of the program itself are left out. */
function messageOf(line: JsonObject): LocalImportedMessage | null {
  const role = line.type
  if ((role !== 'user' && role !== 'assistant') || line.isSidechain === true || line.isMeta === true) return null
  const said = blocksOf(line).map((block) => (block.type === 'text' ? (text(block.text) ?? '') : ''))
  const message = said.filter(Boolean).join('\n\n')
  return message && !isFromProgram(message) ? { role, text: message } : null
}

async function readHead(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(headBytes), 0, headBytes, 0)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}

async function sessionFiles(environment: Environment): Promise<{ id: string; path: string; changedAt: number }[]> {
  const root = join(claudeFolder(environment), 'projects')
  const names = await readdir(root, { recursive: true }).catch(() => [])
  const sessions = names.filter((name) => /^[^/\\]+[/\\][\w-]+\.jsonl$/.test(name)).map((name) => join(root, name))
  const found = await Promise.all(
    sessions.map(async (path) => ({
      path,
      id: /([\w-]+)\.jsonl$/.exec(path)![1]!,
      changedAt: await stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      ),
    })),
  )
  return found.toSorted((a, b) => b.changedAt - a.changedAt)
}

/** The conversations that Claude Code keeps, the newest first. What is not understood is left out. */
export async function findClaudeSessions(environment: Environment): Promise<NativeConversation[]> {
  const files = (await sessionFiles(environment)).slice(0, mostSessions)
  const found = await Promise.all(
    files.map(async ({ id, path }): Promise<NativeConversation | null> => {
      const lines = linesOf(await readHead(path).catch(() => ''))
      const folder = lines.map(({ cwd }) => filledText(cwd)).find(Boolean)
      const first = lines.map(messageOf).find((message) => message?.role === 'user')
      const name = lines.map(({ summary }) => filledText(summary)).find(Boolean) ?? first?.text
      return folder && name ? { id, name, folder } : null
    }),
  )
  return found.filter((session) => session !== null)
}

/** Whether it can go on: Claude Code throws away what nobody has used for a month. */
export const hasClaudeSession = async (environment: Environment, id: string): Promise<boolean> =>
  (await sessionFiles(environment)).some((session) => session.id === id)

/** What was said in one of them, or null when it is gone. With less room, only its end. */
export async function readClaudeSession(
  environment: Environment,
  id: string,
  room: number,
): Promise<LocalImportedMessage[] | null> {
  const file = (await sessionFiles(environment)).find((session) => session.id === id)
  if (!file || (await stat(file.path)).size > largestSession) return null
  const messages = linesOf(await readFile(file.path, 'utf8'))
    .map(messageOf)
    .filter((message) => message !== null)
  let left = room
  const first = messages.findLastIndex((message) => (left -= message.text.length) < 0)
  return messages.slice(first + 1)
}
