import { lstat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { examineFolder, isMissing, readPrivateFile } from '../private-files.ts'

export const longestRecord = 16_384

export interface StoredFileTexts {
  readonly unsafeFolder: string
  readonly unsafeFile: string
  readonly changed: string
}

const stampOf = async (path: string) => {
  const { dev, ino, mtimeNs } = await lstat(path, { bigint: true })
  return `${dev}:${ino}:${mtimeNs}`
}

/** Null when the file is not there. `assertSame` throws when another content has taken its place since. */
export async function readStoredFile(
  path: string,
  texts: StoredFileTexts,
): Promise<{ readonly content: Buffer; assertSame(): Promise<void> } | null> {
  try {
    await examineFolder(dirname(path), texts.unsafeFolder)
    const stamp = await stampOf(path)
    const content = await readPrivateFile(path, { maxBytes: longestRecord, unsafe: texts.unsafeFile })
    return {
      content,
      async assertSame() {
        const now = await stampOf(path).catch((error: unknown) => {
          if (isMissing(error)) return null
          throw error
        })
        if (now !== stamp) throw new Error(texts.changed)
      },
    }
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}
