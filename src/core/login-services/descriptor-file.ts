import { lstat, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ensurePrivateFolder, isMissing, readPrivateFile, writePrivateFile } from '#machine/private-files.ts'
import type { LoginServiceDescriptor } from './descriptor.ts'

const longestDescriptor = 65_536
const unknown = 'Unknown startup descriptor'

/** False when there is none. Throws for a file that is not ours. */
export async function isDescriptorInstalled({ path, marker }: LoginServiceDescriptor): Promise<boolean> {
  try {
    // Neither a folder nor a pipe is opened for reading.
    if (!(await lstat(path)).isFile()) throw new Error(unknown)
    const content = await readPrivateFile(path, { maxBytes: longestDescriptor, unsafe: unknown })
    if (!content.includes(marker)) throw new Error(unknown)
    return true
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

export async function writeDescriptor(descriptor: LoginServiceDescriptor): Promise<void> {
  await isDescriptorInstalled(descriptor)
  await ensurePrivateFolder(dirname(descriptor.path), 'Unsafe startup directory')
  await writePrivateFile(descriptor.path, descriptor.content)
}

export const removeDescriptor = ({ path }: LoginServiceDescriptor): Promise<void> => rm(path, { force: true })
