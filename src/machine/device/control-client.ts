import { randomBytes } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { connect } from 'node:net'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { pause } from '#shared/clock.ts'
import { isDigest } from '../digest.ts'
import { endLockHolder } from '../lock-holder.ts'
import { isBusy } from '../private-database.ts'
import { belongsToUs, isMissing } from '../private-files.ts'
import {
  assertControlToken,
  type ControlMethod,
  controlProof,
  type ControlResult,
  createLineReader,
  isProof,
  longestAnswer,
  toLine,
} from './control-protocol.ts'
import { journalFile, openOperationJournal } from './journal.ts'
import type { DeviceProfile } from './profile.ts'
import { clearSavedTarget } from './target-store.ts'

const idleLimitMs = 2_000
const setupLimitMs = 60_000
/** The service waits a little longer for a silent owner. */
const patienceMs = 12_000
const exitLimitMs = 10_000

/** No device service of this profile runs, or the last one is just ending and hangs up. */
export const isServiceAbsent = (error: unknown): boolean =>
  ['ENOENT', 'ECONNREFUSED', 'ECONNRESET'].includes((error as NodeJS.ErrnoException | null)?.code ?? '')

/** It runs, and does not listen any more. */
export class SilentDeviceService extends Error {
  override readonly name = 'SilentDeviceService'
}

/** Somebody else sits where the service would listen. None of ours runs there, and none can start. */
export class ForeignEndpoint extends Error {
  override readonly name = 'ForeignEndpoint'
  readonly code = 'ENOENT'

  constructor(path: string) {
    super(`Another user of this computer owns ${path}, which Quillmar needs`)
  }
}

/**
 * Everybody may make a folder under `/tmp`, and its name can be guessed. What another user put there is no service of
 * ours, and must not keep the person from signing out.
 */
async function assertOwnEndpoint({ runtimeDirectory, endpoint }: DeviceProfile): Promise<void> {
  if (process.platform === 'win32') return
  for (const path of [runtimeDirectory, endpoint]) {
    const found = await lstat(path)
    if (!belongsToUs(found) || found.isSymbolicLink()) throw new ForeignEndpoint(path)
  }
}

const isLongMethod = (method: ControlMethod) =>
  typeof method === 'object' && (method.kind === 'local.configure' || method.kind === 'local.computer')

function isResultFor({ scope }: DeviceProfile, result: unknown): result is ControlResult {
  if (!isObject(result) || typeof result.ok !== 'boolean') return false
  const { status } = result
  return !result.ok || (isObject(status) && status.protocol === 1 && status.scope === scope)
}

function exchange(profile: DeviceProfile, token: string, method: ControlMethod): Promise<ControlResult> {
  const { promise, resolve, reject } = Promise.withResolvers<ControlResult>()
  const { scope } = profile
  const clientNonce = randomBytes(32).toString('hex')
  const readLine = createLineReader(longestAnswer, {
    invalid: 'Invalid device control response',
    tooLarge: 'Device control response is too large',
  })
  const socket = connect(profile.endpoint)
  let nonce: string | null = null

  function takeChallenge(challenge: JsonObject): void {
    const { protocol, scope: named, clientNonce: echoed, nonce: given, proof } = challenge
    const isOurs = protocol === 1 && named === scope && echoed === clientNonce && isDigest(given)
    if (!isOurs || !isProof(proof, controlProof(token, 'hello', { scope, nonce: given, clientNonce }, null))) {
      throw new Error('Device service authentication failed')
    }
    nonce = given
    socket.setTimeout(isLongMethod(method) ? setupLimitMs : idleLimitMs)
    const proven = controlProof(token, 'request', { scope, nonce, clientNonce }, method)
    socket.write(toLine({ protocol: 1, scope, nonce, clientNonce, method, proof: proven }))
  }

  function takeAnswer({ result, proof }: JsonObject, answered: string): void {
    const expected = controlProof(token, 'response', { scope, nonce: answered, clientNonce }, { method, result })
    if (!isProof(proof, expected)) throw new Error('Device response authentication failed')
    if (!isResultFor(profile, result)) throw new Error('Invalid device control response')
    resolve(result)
    socket.end()
  }

  socket.setTimeout(idleLimitMs, () => socket.destroy(new SilentDeviceService('Device control timed out')))
  socket.once('connect', () => socket.write(toLine({ protocol: 1, scope, clientNonce })))
  socket.on('data', (chunk: Buffer) => {
    try {
      const message = readLine(chunk)
      if (!message) return
      if (nonce === null) takeChallenge(message)
      else takeAnswer(message, nonce)
    } catch (error) {
      socket.destroy(error as Error)
    }
  })
  socket.on('error', reject)
  socket.once('close', () => reject(new Error('Device service disconnected before replying')))
  return promise
}

export async function sendControlRequest(
  profile: DeviceProfile,
  token: string,
  method: ControlMethod,
): Promise<ControlResult> {
  assertControlToken(token)
  await assertOwnEndpoint(profile)
  return exchange(profile, token, method)
}

/**
 * For whoever ends a silent service, or gives up what it was to do: a busy machine makes everybody slow, and a command
 * may be at work there. The signal ends the patience only.
 */
export async function askPatiently(
  profile: DeviceProfile,
  token: string,
  method: ControlMethod,
  signal?: AbortSignal,
): Promise<ControlResult> {
  const deadline = performance.now() + patienceMs
  for (;;) {
    try {
      return await sendControlRequest(profile, token, method)
    } catch (error) {
      const isSlow = error instanceof SilentDeviceService && performance.now() < deadline
      if (!isSlow || signal?.aborted) throw error
    }
  }
}

const isOtherProcess = (pid: unknown): pid is number =>
  Number.isSafeInteger(pid) && (pid as number) >= 1 && pid !== process.pid

export async function waitForProcessExit(pid: number): Promise<void> {
  if (!isOtherProcess(pid)) throw new Error('Invalid device helper PID')
  const deadline = performance.now() + exitLimitMs
  while (performance.now() < deadline) {
    try {
      process.kill(pid, 0)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ESRCH') return
      throw new Error('Could not observe the device helper shutdown', { cause: error })
    }
    await pause(25)
  }
  throw new Error('Device helper is still shutting down')
}

/**
 * A service that has vanished leaves open operations behind, and its target when it was to forget it. One that is ending
 * has hung up already, and still writes down how its commands ended.
 */
async function settleVanished(profile: DeviceProfile, method: 'pause' | 'stop', waitMs = patienceMs): Promise<void> {
  const journal = await openOperationJournal(journalFile(profile), waitMs)
  try {
    if (method === 'stop') await clearSavedTarget(profile)
  } finally {
    journal.close()
  }
}

/**
 * For whoever does not know whether one runs. Its lock tells, without the token, and so without a keyring that may first
 * ask for its password. False while it runs.
 */
export async function settleAbsent(profile: DeviceProfile, method: 'pause' | 'stop'): Promise<boolean> {
  try {
    await lstat(journalFile(profile))
    await settleVanished(profile, method, 0)
    return true
  } catch (error) {
    if (isMissing(error)) return true
    if (isBusy(error)) return false
    throw error
  }
}

async function shutDown(profile: DeviceProfile, token: string, method: 'pause' | 'stop'): Promise<void> {
  try {
    const result = await askPatiently(profile, token, method)
    if (!result.ok || !isOtherProcess(result.status.pid)) {
      throw new Error('Could not confirm the device helper shutdown')
    }
    await waitForProcessExit(result.status.pid)
  } catch (error) {
    if (error instanceof SilentDeviceService) await endLockHolder(journalFile(profile))
    // One that is ending already refuses, or hangs up. Its lock tells whether it has gone.
    await settleVanished(profile, method).catch((reason: unknown) => {
      throw isServiceAbsent(error) ? reason : error
    })
  }
}

/** Ends the service, which goes on with the same connection at its next start. */
export const pauseDeviceService = (profile: DeviceProfile, token: string) => shutDown(profile, token, 'pause')

/** Ends the service and forgets its connection. */
export const stopDeviceService = (profile: DeviceProfile, token: string) => shutDown(profile, token, 'stop')
