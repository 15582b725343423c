import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pause } from '#shared/clock.ts'

export interface InstanceLock {
  /** From now on a later start becomes the next first one, once this process has ended. */
  stopListening(): void
}

const busy = 5
const retryMs = 20
const patienceMs = 20_000

/** Collected as garbage, the database would give up its lock. */
const held = new Set<DatabaseSync>()

/** The lock of an open transaction ends with the process, however that ends. Nothing else may read the file. */
function tryLock(file: string): boolean {
  const database = new DatabaseSync(file, { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    held.add(database)
    return true
  } catch (error) {
    database.close()
    if ((error as { errcode?: number }).errcode === busy) return false
    throw error
  }
}

function receiveAll(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    socket.on('data', (chunk: Buffer) => chunks.push(chunk))
    socket.once('end', () => resolve(Buffer.concat(chunks).toString()))
    socket.once('error', reject)
    socket.once('close', () => reject(new Error('The connection was cut')))
  })
}

async function listen(path: string, take: (list: readonly string[]) => boolean): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    receiveAll(socket)
      .then((text) => {
        const list: unknown = JSON.parse(text)
        if (!Array.isArray(list) || !list.every((item) => typeof item === 'string')) throw new Error('Malformed')
        socket.end(take(list) ? 'ok' : 'refused')
      })
      .catch(() => socket.destroy())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(path, resolve)
  })
  server.unref()
  return server
}

async function handOver(path: string, list: readonly string[]): Promise<boolean> {
  const socket = connect({ path, allowHalfOpen: true })
  try {
    socket.setTimeout(2000, () => socket.destroy())
    socket.end(JSON.stringify(list))
    return (await receiveAll(socket)) === 'ok'
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}

/** Null when another instance runs, which has then taken the arguments. */
export async function lockInstance(
  folder: string,
  launchArguments: readonly string[],
  /** False leaves the later start to wait for our end. */
  take: (list: readonly string[]) => boolean,
): Promise<InstanceLock | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  // A socket's address is at most 107 bytes long, whatever the folder's own path.
  const descriptor = openSync(folder, 'r')
  const socketPath = `/proc/self/fd/${descriptor}/socket`
  const deadline = performance.now() + patienceMs
  for (;;) {
    if (tryLock(join(folder, 'lock'))) {
      rmSync(socketPath, { force: true })
      const server = await listen(socketPath, take)
      return { stopListening: () => server.close() }
    }
    if (await handOver(socketPath, launchArguments)) {
      closeSync(descriptor)
      return null
    }
    if (performance.now() > deadline) {
      throw new Error('Quillmar is running already, but does not answer. End it and start again.')
    }
    await pause(retryMs)
  }
}
