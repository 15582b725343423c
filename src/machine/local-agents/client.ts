import { once } from 'node:events'
import { type IncomingMessage, request as httpRequest } from 'node:http'
import { isObject } from '#shared/checks.ts'
import { pause } from '#shared/clock.ts'
import {
  type LocalHostAnswer,
  type LocalHostHello,
  type LocalHostMethod,
  type LocalHostMethods,
  type LocalHostRequester,
  timeLimitOf,
} from '#shared/local-agents/methods.ts'
import { examineFolder, readPrivateFile } from '../private-files.ts'
import type { LocalProfile } from './profile.ts'

/** The host's own refusal, in words for the person. */
export class LocalHostError extends Error {
  override readonly name = 'LocalHostError'
}

/** What is larger than this is no answer of ours. */
const largestAnswer = 64 * 1024 * 1024
const unavailable = 'Local agent host is unavailable'

/** The key is read for each request, since every host makes or keeps its own. */
export async function readHostKey(profile: LocalProfile): Promise<string> {
  const content = await readPrivateFile(profile.key, {
    maxBytes: 1024,
    unsafe: 'Unsafe Local IPC key',
    ownerOnly: true,
  })
  const key = content.toString('latin1')
  if (!/^[0-9a-f]{64}$/.test(key)) throw new InvalidHostKey('Invalid Local IPC key')
  return key
}

/** A host that was cut off while it wrote its key; the next one makes a new one. */
export class InvalidHostKey extends Error {
  override readonly name = 'InvalidHostKey'
}

const unreachableCodes = ['ECONNREFUSED', 'ENOENT', 'ECONNRESET']

/** Nobody listens: the host has ended, or was never started. */
export const isHostUnreachable = (error: unknown): boolean =>
  unreachableCodes.includes((error as NodeJS.ErrnoException | null)?.code ?? '')

async function readAnswer(response: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > largestAnswer) throw new Error('Local IPC frame too large')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function resultOf(status: number | undefined, content: Buffer): unknown {
  if (content.length === 0) throw new Error(unavailable)
  const answer: unknown = JSON.parse(content.toString())
  const members = isObject(answer) ? answer : {}
  if (status === 400 && typeof members.error === 'string') throw new LocalHostError(members.error)
  if (status !== 200 || !Object.hasOwn(members, 'result')) throw new Error(unavailable)
  return members.result
}

async function send(profile: LocalProfile, method: LocalHostMethod, input: unknown): Promise<unknown> {
  // Below `/tmp` it may have been cleaned away since, and made anew by somebody else.
  await examineFolder(profile.runtimeDirectory, 'Another user owns the folder of the Local agents on this computer')
  const key = await readHostKey(profile)
  const body = Buffer.from(JSON.stringify({ version: 1, method, ...(input !== undefined && { input }) }))
  const limit = AbortSignal.timeout(timeLimitOf(method))
  const request = httpRequest({
    socketPath: profile.socket,
    method: 'POST',
    path: '/local-agent',
    agent: false,
    signal: limit,
    headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json', 'content-length': body.length },
  })
  request.end(body)
  try {
    const [response] = (await once(request, 'response')) as [IncomingMessage]
    // A fault after the head belongs to the answer, and must not end the process.
    request.on('error', () => undefined)
    return resultOf(response.statusCode, await readAnswer(response))
  } catch (error) {
    throw limit.aborted ? limit.reason : error
  }
}

/** Speaks to the host of a profile. It holds no connection, and starts nothing. */
export function createLocalHostClient(profile: LocalProfile): LocalHostRequester {
  return {
    request: <Name extends LocalHostMethod>(method: Name, ...[input]: Parameters<LocalHostMethods[Name]>) =>
      send(profile, method, input) as Promise<LocalHostAnswer<Name>>,
  }
}

const readyPauseMs = 60

/** Waits for a host that is starting. With `build`, only one of that build counts. The signal ends the wait. */
export async function waitForLocalHost(
  client: LocalHostRequester,
  options: { readonly limitMs?: number; readonly build?: string; readonly signal?: AbortSignal } = {},
): Promise<LocalHostHello> {
  const { limitMs = 20_000, build, signal } = options
  const deadline = performance.now() + limitMs
  for (;;) {
    // Whoever finds another starter's host leaves it the place, so one more question decides.
    const isLast = signal?.aborted
    const hello = await client.request('hello').catch(() => null)
    if (hello?.version === 1 && (build === undefined || hello.build === build)) return hello
    if (isLast) throw signal?.reason
    if (performance.now() + readyPauseMs > deadline) throw new Error('Local agent host did not become ready')
    await pause(readyPauseMs)
  }
}
