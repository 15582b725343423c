import { type ChildProcess, spawn } from 'node:child_process'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Socket } from 'node:net'
import { digestOf } from '#machine/digest.ts'
import {
  createLocalHostClient,
  InvalidHostKey,
  isHostUnreachable,
  waitForLocalHost,
} from '#machine/local-agents/client.ts'
import { endLockHolder } from '#machine/lock-holder.ts'
import { isMissing } from '#machine/private-files.ts'
import { type LocalProfile, resolveLocalProfile } from '#machine/local-agents/profile.ts'
import type { LocalHostHello, LocalHostRequester } from '#shared/local-agents/methods.ts'
import { programEnvironment, programSwitches } from '../../program-environment.ts'
import { installDeviceRuntime } from '../../runtime-archive/install.ts'
import type { ShippedRuntime } from '../../runtime-archive/pin.ts'
import type { FindProxy } from '../../service/proxies.ts'

export interface HostStart {
  readonly userData: string
  /** Where the host keeps its files; one of its own below `userData` unless it is given. */
  readonly profileDirectory?: string | undefined
  readonly nodeExecutable: string
  readonly runtime: ShippedRuntime
  /** Without it the host goes the direct way. */
  readonly findProxy?: FindProxy
  /** Ends a running host of another build; without it the start fails instead. */
  readonly replaceOldBuild: boolean
  /** Takes the process, whose host then ends with this one. */
  readonly supervised?: ((child: ChildProcess) => void) | undefined
}

export interface RunningHost {
  readonly client: LocalHostRequester
  readonly profile: LocalProfile
  readonly hello: LocalHostHello
}

export const mainProfileDirectory = (userData: string) => join(userData, 'local-agents')

/** Whether a host has ever kept anything there. None is started to find out. */
export const hasCatalog = (profileDirectory: string): Promise<boolean> =>
  lstat(join(profileDirectory, 'catalog.sqlite')).then(
    (file) => file.isFile(),
    (error: unknown) => {
      if (isMissing(error)) return false
      throw error
    },
  )

const patienceMs = 15_000
/** After a login everything starts at once, and is slow. One that ends instead is noticed. */
const startLimitMs = 60_000
export const isTimeout = (error: unknown) => error instanceof DOMException && error.name === 'TimeoutError'

/** A busy machine makes everybody slow, and an agent may be in the middle of its work. */
export async function greetPatiently(client: LocalHostRequester): Promise<LocalHostHello> {
  try {
    return await client.request('hello')
  } catch (error) {
    if (!isTimeout(error)) throw error
    return waitForLocalHost(client, { limitMs: patienceMs }).catch(() => {
      throw error
    })
  }
}

/** Who runs already. A host that holds its files and does not answer is ended: nobody could use it, or replace it. */
async function greetRunningHost(client: LocalHostRequester, profile: LocalProfile): Promise<LocalHostHello | null> {
  try {
    return await greetPatiently(client)
  } catch (error) {
    if (isTimeout(error)) await endLockHolder(profile.database)
    else if (!isHostUnreachable(error) && !(error instanceof InvalidHostKey)) throw error
    return null
  }
}

/** Models and MCP servers lie anywhere on the web, where one address stands for all. */
const anywhere = 'https://example.com'

async function startProcess(
  start: HostStart,
  profile: LocalProfile,
  serviceEntry: string,
  build: string,
): Promise<AbortSignal> {
  const env = await programEnvironment(anywhere, start.findProxy)
  const child = spawn(
    start.nodeExecutable,
    [
      ...programSwitches,
      serviceEntry,
      '--standalone-local',
      profile.directory,
      build,
      ...(start.supervised ? ['--watch-supervisor'] : []),
    ],
    {
      cwd: profile.directory,
      detached: true,
      windowsHide: true,
      stdio: [start.supervised ? 'pipe' : 'ignore', 'ignore', 'ignore'],
      env,
    },
  )
  const ended = new AbortController()
  const end = () => ended.abort(new Error('Local agent host did not become ready'))
  child.once('error', end)
  child.once('exit', end)
  child.stdin?.on('error', () => undefined)
  ;(child.stdin as Socket | null)?.unref()
  child.unref()
  start.supervised?.(child)
  return ended.signal
}

/** Gives the host of the profile, and starts it when none of this build runs. */
export async function startLocalHost(start: HostStart): Promise<RunningHost> {
  const { userData, profileDirectory = mainProfileDirectory(userData), runtime } = start
  const build = digestOf(JSON.stringify(runtime.source))
  const profile = await resolveLocalProfile(profileDirectory)
  const client = createLocalHostClient(profile)
  const running = await greetRunningHost(client, profile)
  if (running?.build === build) return { client, profile, hello: running }
  if (running && !start.replaceOldBuild) throw new Error('Open Desktop to update the Local host')

  // Before the old host ends, so that a full disk does not leave the person without any.
  const { serviceEntry } = await installDeviceRuntime({
    bundledDirectory: runtime.directory,
    cacheDirectory: join(userData, 'local-agent-runtime'),
    expected: runtime.source,
  })
  if (running) await client.request('shutdown')
  const signal = await startProcess(start, profile, serviceEntry, build)
  return { client, profile, hello: await waitForLocalHost(client, { build, signal, limitMs: startLimitMs }) }
}
