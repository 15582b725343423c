import { constants } from 'node:fs'
import { mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { object, parseJson, text } from '#shared/readers.ts'
import type { ToolAnswer } from './browser-tools.ts'
import type { ToolCall } from './model-stream.ts'

const largestFile = 100_000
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

const failed = (output: string): ToolAnswer => ({ isDone: false, output })
const done = (output: string): ToolAnswer => ({ isDone: true, output })
const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT'

/** Where a path really leads. Null outside the project, and where Git keeps programs that it runs. */
async function placeIn(folder: string, named: string): Promise<string | null> {
  const project = await realpath(folder)
  const wanted = resolve(project, named)
  // What is still to be made lies in the nearest folder that exists.
  let existing = wanted
  let real: string | null = null
  while (real === null) {
    real = await realpath(existing).catch((error: unknown) => {
      if (!isMissing(error)) throw error
      return null
    })
    if (real === null) existing = dirname(existing)
  }
  const place = join(real, relative(existing, wanted))
  const isInside = place === project || place.startsWith(project + sep)
  return isInside && !relative(project, place).split(sep).includes('.git') ? place : null
}

/** A link that leads to nothing yet must not lead out of the project. */
const write = (place: string, content: string) => {
  const { O_WRONLY, O_CREAT, O_TRUNC, O_NOFOLLOW, O_NONBLOCK } = constants
  return writeFile(place, content, { flag: O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_NONBLOCK })
}

async function readText(place: string): Promise<string | ToolAnswer> {
  const found = await stat(place)
  if (!found.isFile()) return failed('This is no file.')
  const { size } = found
  if (size > largestFile) return failed(`The file is too large: ${size} bytes.`)
  const content = await readFile(place)
  return content.includes(0) ? failed('The file holds no text.') : content.toString()
}

/** Works on the files of one project, and on no others. */
export async function useFiles(call: ToolCall, folder: string): Promise<ToolAnswer> {
  const input = object(parseJson(call.arguments || '{}'))
  const named = text(input?.path) ?? (call.name === 'list' ? '.' : undefined)
  if (named === undefined) return failed('The path is missing.')
  try {
    const place = await placeIn(folder, named)
    if (place === null) return failed('You may only use files of the project.')
    if (call.name === 'list') {
      const entries = await readdir(place, { withFileTypes: true })
      const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).toSorted()
      const rest = names.length > mostEntries ? `\n(${names.length - mostEntries} more)` : ''
      return done(names.slice(0, mostEntries).join('\n') + rest)
    }
    if (call.name === 'write') {
      const content = text(input?.content)
      if (content === undefined) return failed('The content is missing.')
      await mkdir(dirname(place), { recursive: true })
      await write(place, content)
      return done('Written.')
    }
    const before = await readText(place)
    if (typeof before !== 'string' || call.name === 'read') return typeof before === 'string' ? done(before) : before
    const [old, changed] = [text(input?.old), text(input?.new)]
    if (!old || changed === undefined) return failed('The passage is missing.')
    const pieces = before.split(old)
    if (pieces.length !== 2) return failed(`The passage occurs ${pieces.length - 1} times.`)
    await write(place, pieces.join(changed))
    return done('Changed.')
  } catch (error) {
    return failed(isMissing(error) ? 'There is no such file.' : (error as Error).message)
  }
}
