import type { JsonObject } from '#shared/checks.ts'
import { object, parseJson, text } from '#shared/readers.ts'
import { Refusal, required } from '../refusal.ts'
import type { ToolAnswer } from './browser-tools.ts'
import type { ToolCall } from './model-stream.ts'
import { listProjectFolder, type ProjectFolder, readProjectFile, writeProjectFile } from './project-files.ts'

const mostEntries = 500

const path = { type: 'string', description: 'Relative to the project folder' }
const define = (name: string, description: string, properties: object, required = Object.keys(properties)) => ({
  ...{ type: 'function', name, description },
  parameters: { type: 'object', properties, required, additionalProperties: false },
})

export const fileTools = [
  define('list', 'Lists a folder of the project.', { path }, []),
  define('read', 'Reads a text file of the project.', { path }),
  define('write', 'Writes a whole text file of the project, and makes its folders.', {
    path,
    content: { type: 'string' },
  }),
  define('edit', 'Replaces a passage of a text file, which must occur in it exactly once.', {
    path,
    old: { type: 'string', description: 'The passage, letter by letter' },
    new: { type: 'string' },
  }),
]

const refusals: Readonly<Record<string, string>> = {
  ENOENT: 'There is no such file.',
  ENOTDIR: 'There is no such folder.',
  EACCES: 'The system does not permit it.',
}

/** The paths in the system's own words are none that a model knows. */
function refusalOf(error: unknown): string {
  if (error instanceof Refusal) return error.message
  const { code = 'unknown' } = error as NodeJS.ErrnoException
  return refusals[code] ?? `The system refuses it: ${code}.`
}

async function answerTo(name: string, input: JsonObject | undefined, folder: ProjectFolder): Promise<string> {
  const named = text(input?.path) ?? (name === 'list' ? '.' : undefined)
  if (named === undefined) throw new Refusal('The path is missing.')
  if (name === 'list') {
    const entries = await listProjectFolder(folder, named)
    const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).toSorted()
    const rest = names.length > mostEntries ? `\n(${names.length - mostEntries} more)` : ''
    return names.slice(0, mostEntries).join('\n') + rest
  }
  if (name === 'write') {
    await writeProjectFile(folder, named, required(text(input?.content), 'The content is missing.'))
    return 'Written.'
  }
  const before = await readProjectFile(folder, named)
  if (name === 'read') return before
  const [old, changed] = [text(input?.old), text(input?.new)]
  if (!old || changed === undefined) throw new Refusal('The passage is missing.')
  const pieces = before.split(old)
  if (pieces.length !== 2) throw new Refusal(`The passage occurs ${pieces.length - 1} times.`)
  await writeProjectFile(folder, named, pieces.join(changed))
  return 'Changed.'
}

/** Works on the files of one project, and on no others. */
export async function useFiles(call: ToolCall, folder: ProjectFolder): Promise<ToolAnswer> {
  try {
    const output = await answerTo(call.name, object(parseJson(call.arguments || '{}')), folder)
    return { isDone: true, output }
  } catch (error) {
    return { isDone: false, output: refusalOf(error) }
  }
}
