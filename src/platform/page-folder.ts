import { type FileHandle, open, readdir, readFile } from 'node:fs/promises'
import { join, normalize, relative, sep } from 'node:path'

/** The files of the window's page. */
export interface PageFolder {
  /** By the path of its address; null when there is none. */
  read(addressPath: string): Promise<Uint8Array | null>
  /** Keeps all of them open from then on, since an upgrade replaces the folder while people work. */
  hold(): Promise<void>
}

function decodePath(addressPath: string): string | null {
  try {
    return decodeURIComponent(addressPath)
  } catch {
    return null
  }
}

async function readFrom(folder: string, name: string): Promise<Uint8Array | null> {
  const root = normalize(folder)
  const path = join(root, name)
  if (!path.startsWith(root.endsWith(sep) ? root : root + sep) || path.includes('\0')) return null
  try {
    return await readFile(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'EISDIR' || code === 'ENOTDIR') return null
    throw error
  }
}

/** As often as it is asked: a plain read would go on where the last one ended. */
async function readWhole(file: FileHandle): Promise<Uint8Array> {
  const { size } = await file.stat()
  const { buffer } = await file.read({ buffer: Buffer.alloc(size), position: 0 })
  return buffer
}

export function openPageFolder(folder: string): PageFolder {
  let held: ReadonlyMap<string, FileHandle> | null = null
  return {
    async read(addressPath) {
      const name = decodePath(addressPath)
      if (name === null) return null
      if (!held) return readFrom(folder, name)
      const file = held.get(name)
      return file ? readWhole(file) : null
    },
    async hold() {
      const files = new Map<string, FileHandle>()
      // One after the other: the page may be busy with its first minute.
      for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
        if (!entry.isFile()) continue
        const path = join(entry.parentPath, entry.name)
        files.set(`/${relative(folder, path)}`, await open(path))
      }
      held = files
    },
  }
}
