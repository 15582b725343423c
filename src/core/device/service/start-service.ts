import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { askPatiently, ForeignEndpoint, isServiceAbsent } from '#machine/device/control-client.ts'
import { assertControlToken, type DeviceServiceStatus } from '#machine/device/control-protocol.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import { isObject } from '#shared/checks.ts'
import { pause } from '#shared/clock.ts'
import { parseJson } from '#shared/readers.ts'
import { programEnvironment, programSwitches } from '../../program-environment.ts'
import type { FindProxy } from '../../service/proxies.ts'

export interface ServiceStart extends Pick<DeviceProfile, 'appData' | 'channel' | 'apiOrigin'> {
  readonly token: string
  /** What runs a script of ours. */
  readonly executable: string
  readonly entrypoint: string
  /** Without it the service goes the direct way. */
  readonly findProxy?: FindProxy
  readonly signal: AbortSignal
}

const timedOut = () => new Error('Device service startup timed out')

type Service = ChildProcessByStdio<Writable, Readable, Readable>

/** After a login everything starts at once, and is slow. */
const startLimitMs = 60_000
/** When ours has ended and another one should be there. */
const winnerLimitMs = 10_000
const longestReadiness = 16_384
const killAfterMs = 2_000
const giveUpAfterMs = 4_000

/** The first line that the service writes, once it listens. */
async function readReadiness(output: Readable): Promise<void> {
  const invalid = new Error('Invalid device readiness')
  let received = Buffer.alloc(0)
  for await (const chunk of output.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    received = Buffer.concat([received, chunk])
    const end = received.indexOf(10)
    if ((end < 0 ? received.length : end) > longestReadiness) throw invalid
    if (end < 0) continue
    const message = parseJson(received.toString('utf8', 0, end))
    if (isObject(message) && message.event === 'ready') return
    throw invalid
  }
  // It ended without a word: another service may have been first.
  await new Promise(() => undefined)
}

function deliver(service: Service, { channel, apiOrigin, appData, token }: ServiceStart): Promise<never> {
  const { promise, reject } = Promise.withResolvers<never>()
  service.stdin.on('error', ({ code }: NodeJS.ErrnoException) => {
    // It has ended already, which the exit tells better.
    if (code !== 'EPIPE' && code !== 'ERR_STREAM_DESTROYED') {
      reject(new Error('Device bootstrap could not be delivered'))
    }
  })
  service.stdin.end(JSON.stringify({ channel, apiOrigin, appData, token }))
  return promise
}

async function confirmReady(service: Service, profile: DeviceProfile, token: string): Promise<DeviceServiceStatus> {
  await readReadiness(service.stdout)
  const result = await askPatiently(profile, token, 'status').catch((cause: unknown) => {
    throw new Error('Device startup authentication failed', { cause })
  })
  if (!result.ok || result.status.pid !== service.pid) throw new Error('Device startup identity mismatch')
  return result.status
}

/** Another starter may have been quicker, and its service is as good as ours. */
async function findWinner(
  exited: Promise<unknown>,
  profile: DeviceProfile,
  token: string,
  ended: AbortSignal,
): Promise<DeviceServiceStatus> {
  await exited
  const deadline = performance.now() + winnerLimitMs
  while (!ended.aborted) {
    try {
      const result = await askPatiently(profile, token, 'status', ended)
      if (result.ok) return result.status
    } catch (error) {
      if (!isServiceAbsent(error)) throw new Error('Device startup authentication failed', { cause: error })
      if (performance.now() > deadline) throw timedOut()
      await pause(25)
      continue
    }
    throw new Error('Device service exited before becoming ready')
  }
  throw ended.reason
}

async function endFailed(service: Service, exited: Promise<unknown>): Promise<void> {
  service.kill('SIGTERM')
  const kill = setTimeout(() => service.kill('SIGKILL'), killAfterMs)
  await Promise.race([exited, pause(giveUpAfterMs)])
  clearTimeout(kill)
}

async function startService(start: ServiceStart, profile: DeviceProfile): Promise<DeviceServiceStatus> {
  const { token, signal, apiOrigin, findProxy } = start
  const env = await programEnvironment(apiOrigin, findProxy)
  signal.throwIfAborted()
  const service = spawn(start.executable, [...programSwitches, start.entrypoint, '--foreground'], {
    detached: true,
    windowsHide: true,
    stdio: ['pipe', 'pipe', 'pipe'],
    env,
  })
  const launched = Promise.withResolvers<never>()
  service.once('error', () => launched.reject(new Error('Device service could not launch')))
  const exited = new Promise<void>((resolve) => service.once('exit', () => resolve()))
  service.stderr.resume()

  const settled = new AbortController()
  const limit = Promise.withResolvers<never>()
  const timer = setTimeout(() => limit.reject(timedOut()), startLimitMs)
  const cancel = () => limit.reject(new Error('Device service startup cancelled'))
  signal.addEventListener('abort', cancel, { once: true })
  try {
    const status = await Promise.race([
      launched.promise,
      limit.promise,
      deliver(service, start),
      confirmReady(service, profile, token),
      findWinner(exited, profile, token, settled.signal),
    ])
    if (signal.aborted) throw new Error('Device service startup cancelled')
    return status
  } catch (error) {
    if (service.pid !== undefined && service.exitCode === null) await endFailed(service, exited)
    throw error
  } finally {
    settled.abort()
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
    for (const stream of [service.stdin, service.stdout, service.stderr]) stream.destroy()
    service.unref()
  }
}

/** Gives the service of the profile, and starts one when nobody answers. */
export async function ensureDeviceService(start: ServiceStart): Promise<DeviceServiceStatus> {
  assertControlToken(start.token)
  start.signal.throwIfAborted()
  const profile = createDeviceProfile(start)
  try {
    const result = await askPatiently(profile, start.token, 'status', start.signal)
    if (!result.ok) throw new Error('Device service refused status')
    return result.status
  } catch (error) {
    if (!isServiceAbsent(error) || error instanceof ForeignEndpoint) throw error
  }
  return startService(start, profile)
}
