import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { WebSocket } from 'ws'
import { text } from '#shared/readers.ts'
import { endProcess } from '../native/end-process.ts'
import type { FoundProgram } from '../native/person-environment.ts'
import { type CodexPeer, createPeer } from './peer.ts'

export interface CodexConnection extends Pick<CodexPeer, 'call' | 'follow'> {
  readonly ended: Promise<void>
  /** False when the program is still there. */
  close(): Promise<boolean>
}

/** Older ones lack requests that we need, or name their items anew when they are read again. */
const lowestVersion = 160

export function isNewEnough(userAgent: string): boolean {
  const [, major, minor] = /^[^/]*\/(\d+)\.(\d+)\./.exec(userAgent) ?? []
  return Number(major) > 0 || Number(minor) >= lowestVersion
}

async function greet(peer: CodexPeer): Promise<void> {
  const { userAgent } = await peer.call('initialize', {
    clientInfo: { name: 'quillmar_desktop', title: 'Quillmar Desktop', version: '1' },
    // Ending the commands of a stopped turn is one of these.
    capabilities: { experimentalApi: true, requestAttestation: false },
  })
  if (!isNewEnough(text(userAgent) ?? '')) throw new Error('This Codex is too old')
  peer.notify('initialized')
}

async function greeted(peer: CodexPeer, connection: CodexConnection): Promise<CodexConnection> {
  try {
    await greet(peer)
    return connection
  } catch (error) {
    await connection.close()
    throw error
  }
}

/** Starts a server of our own, with the person's own sign-in, settings and conversations. */
export function startCodex({ path, environment }: FoundProgram): Promise<CodexConnection> {
  const child = spawn(path, ['app-server'], { env: environment, stdio: ['pipe', 'pipe', 'ignore'], detached: true })
  const peer = createPeer((message) => child.stdin.write(`${message}\n`))
  // `ended` tells that the process is gone.
  child.stdin.on('error', () => {})
  createInterface({ input: child.stdout }).on('line', peer.receive)
  const ended = new Promise<void>((resolve) => {
    const end = () => {
      peer.end()
      resolve()
    }
    child.once('close', end).once('error', end)
  })
  const { call, follow } = peer
  return greeted(peer, { call, follow, ended, close: () => endProcess(child, ended) })
}

/** Joins the server that the person runs already: each terminal with Codex has left one behind. */
export function joinRunningCodex({ CODEX_HOME, HOME = homedir() }: NodeJS.ProcessEnv): Promise<CodexConnection> {
  return joinCodexAt(join(CODEX_HOME ?? join(HOME, '.codex'), 'app-server-control', 'app-server-control.sock'))
}

export async function joinCodexAt(path: string): Promise<CodexConnection> {
  const socket = new WebSocket(`ws+unix:${path}:/`, {
    handshakeTimeout: 5_000,
    perMessageDeflate: false,
    maxPayload: 256 * 1024 * 1024,
  })
  await once(socket, 'open')
  const peer = createPeer((message) => socket.send(message, () => {}))
  socket.on('message', (data: Buffer) => peer.receive(data.toString()))
  // A fault closes the socket.
  socket.on('error', () => {})
  const ended = new Promise((resolve) => socket.once('close', resolve)).then(() => peer.end())
  const { call, follow } = peer
  return greeted(peer, {
    ...{ call, follow, ended },
    async close() {
      socket.terminate()
      await ended
      return true
    },
  })
}
