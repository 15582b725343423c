import { lstat, mkdtemp, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { belongsToUs, isMissing } from '#machine/private-files.ts'
import { utf8Length } from '#shared/checks.ts'
import { ComputerDriverShutdownError } from './access.ts'

const longestSocketPath = 103
const connectLimitMs = 250

/** A folder of its own in which the driver listens, so that nobody else can take its place there. */
export interface DriverFolder {
  readonly socketPath: string
  /** False while nobody listens. */
  isListening(): Promise<boolean>
  remove(): Promise<void>
}

const tryConnect = (path: string) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(path)
    const settle = (isOpen: boolean) => {
      resolve(isOpen)
      socket.destroy()
    }
    socket.setTimeout(connectLimitMs, () => settle(false))
    socket.once('connect', () => settle(true))
    socket.once('error', () => settle(false))
  })

export async function openDriverFolder(): Promise<DriverFolder> {
  const path = await mkdtemp(join(tmpdir(), 'quillmar-cua-'))
  const socketPath = join(path, 'cua.sock')
  const made = await lstat(path)
  const isPrivate = (found: typeof made) => belongsToUs(found) && (found.mode & 0o777) === 0o700
  if (!isPrivate(made) || utf8Length(socketPath) > longestSocketPath) {
    await rm(path, { recursive: true, force: true })
    throw new Error('Private computer driver socket is unavailable')
  }

  async function assertSame(): Promise<void> {
    const found = await lstat(path).catch(() => null)
    if (!found || found.dev !== made.dev || found.ino !== made.ino || !isPrivate(found)) {
      throw new ComputerDriverShutdownError('Computer driver socket directory changed')
    }
  }

  return {
    socketPath,
    async isListening() {
      await assertSame()
      const found = await lstat(socketPath).catch((error: unknown) => {
        if (isMissing(error)) return null
        throw error
      })
      if (!found) return false
      if (!found.isSocket() || !belongsToUs(found)) throw new Error('Computer driver endpoint is not an owned socket')
      return tryConnect(socketPath)
    },
    async remove() {
      await assertSame()
      await rm(path, { recursive: true, force: true }).catch((cause: unknown) => {
        throw new ComputerDriverShutdownError('Computer driver socket cleanup failed', { cause })
      })
    },
  }
}
