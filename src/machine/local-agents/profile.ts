import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { utf8Length } from '#shared/checks.ts'
import { ensurePrivateFolder } from '../private-files.ts'

/** Where the host of one set of Local agents keeps its files and listens. All paths are absolute. */
export interface LocalProfile {
  readonly directory: string
  /** The folder itself, or a short one when the socket's path would be too long for the system. */
  readonly runtimeDirectory: string
  readonly socket: string
  readonly database: string
  readonly key: string
}

const longestSocketPath = 103
const unsafeFolder = 'Another user owns the folder of the Local agents on this computer'

const fitsSocket = (path: string) => utf8Length(path) <= longestSocketPath

/** Makes the folder when it is missing. The host and all who speak to it find the same paths. */
export async function resolveLocalProfile(folder: string, platform = process.platform): Promise<LocalProfile> {
  if (!isAbsolute(folder)) throw new Error('An absolute Local profile path is required')
  await ensurePrivateFolder(folder, unsafeFolder)
  const directory = await realpath(folder)
  const id = createHash('sha256').update(directory).digest('hex').slice(0, 24)
  const files = { directory, database: join(directory, 'catalog.sqlite'), key: join(directory, 'host.key') }
  if (platform === 'win32') {
    return { ...files, runtimeDirectory: directory, socket: `\\\\.\\pipe\\quillmar-local-${id}` }
  }
  const near = join(directory, 'host.sock')
  if (fitsSocket(near)) return { ...files, runtimeDirectory: directory, socket: near }
  // Not the system's temporary folder: a login service may have another one than the desktop.
  const runtimeDirectory = `/tmp/quillmar-local-${id}`
  await ensurePrivateFolder(runtimeDirectory, unsafeFolder, { ownerOnly: true })
  const socket = join(runtimeDirectory, 'host.sock')
  if (!fitsSocket(socket)) throw new Error('Local IPC path is too long; use a shorter private runtime root')
  return { ...files, runtimeDirectory, socket }
}
