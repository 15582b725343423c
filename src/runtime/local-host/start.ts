import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { type LocalProfile, resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { closeServer } from '#machine/own-server.ts'
import { pause } from '#shared/clock.ts'
import { takeWayOut } from '../way-out.ts'
import { closeHost, createHost, endForsakenTurns, resumeQueuedTurns } from './host.ts'
import { createMethods } from './methods/methods.ts'
import { createRequestServer } from './request-server.ts'
import { startScheduler } from './routines/scheduler.ts'
import type { Catalog } from './storage/catalog.ts'
import { ensureHostKey, takeProfile } from './take-profile.ts'

const idleLimitMs = 10 * 60_000
const idleCheckMs = 60_000
/** Whoever started the host hands it its keys first. */
const keysArriveMs = 5_000
const stopLimitMs = 4_000

async function serve(catalog: Catalog, profile: LocalProfile, build: string, isWatching: boolean): Promise<void> {
  const host = createHost(catalog, profile)
  endForsakenTurns(host)
  let lastRequest = performance.now()
  let lastGreeting = lastRequest
  let isEnding = false

  async function end(): Promise<void> {
    if (isEnding) return
    isEnding = true
    // The socket goes first: the next host may make its own as soon as it has the profile.
    const closed = closeServer(server, stopLimitMs)
    await Promise.race([Promise.all([closeHost(host), closed]), pause(stopLimitMs)])
    catalog.close()
    process.exit(0)
  }

  const methods = createMethods(host, build, () => void end())
  const server = createRequestServer(await ensureHostKey(profile), methods, (method) => {
    if (method === 'hello') lastGreeting = performance.now()
    else lastRequest = performance.now()
  })
  // Whoever left it there has lost the profile.
  await rm(profile.socket, { force: true })
  server.listen(profile.socket)
  await once(server, 'listening')

  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void end())
  if (isWatching) {
    process.stdin.on('close', () => void end()).on('error', () => void end())
    process.stdin.resume()
  }
  setTimeout(() => resumeQueuedTurns(host), keysArriveMs)
  startScheduler(host)
  setInterval(() => {
    const isOld = (time: number) => performance.now() - time > idleLimitMs
    // The application greets as long as it runs, and its routines need nobody who looks at them.
    const hasRoutines = !isOld(lastGreeting) && host.routines.enabled().length > 0
    const isNeeded = host.runner.isWorking() || host.settings.get('background') || hasRoutines
    if (isOld(lastRequest) && !isNeeded) void end()
  }, idleCheckMs)
  await host.traces.clear()
  await host.assets.clearUnused().catch((error: unknown) => console.error(error))
}

/** Whatever proxy there is knows no servers of this computer. */
const ownHosts = ['localhost', '127.0.0.1', '[::1]']
/** What the desktop excepts from its proxy is not known here, but hardly any leads into the local network. */
const localNetwork = ['10.0.0.0-10.255.255.255', '172.16.0.0-172.31.255.255', '192.168.0.0-192.168.255.255', '.local']

function reachOwnServersDirectly({ env }: NodeJS.Process): void {
  const others = env.no_proxy ?? env.NO_PROXY
  env.no_proxy = [...ownHosts, ...(others ? [others] : [])].join(',')
}

/** Arguments: the profile's folder, the build, and `--watch-supervisor` when the starter's end is also ours. */
export async function startLocalHost([folder = '', build = '', ...switches]: readonly string[]): Promise<void> {
  reachOwnServersDirectly(process)
  takeWayOut(process.env, [...ownHosts, ...localNetwork])
  const profile = await resolveLocalProfile(folder)
  const catalog = await takeProfile(profile, build)
  if (catalog) await serve(catalog, profile, build, switches.includes('--watch-supervisor'))
}
