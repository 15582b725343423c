import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import type { Platform } from '#platform/contract.ts'
import { pause } from '#shared/clock.ts'
import {
  greetPatiently,
  mainProfileDirectory,
  type RunningHost,
  startLocalHost,
} from '../local-agents/host/start-host.ts'
import { createMcpSignInKey } from '../local-agents/mcp/sign-in-key.ts'
import { createProviderKeyStore } from '../local-agents/provider-keys.ts'
import { isLocalStartupEnabled } from '../local-agents/startup/marker.ts'
import type { ShippedRuntime } from '../runtime-archive/pin.ts'
import { createProxyLookup } from '../service/proxies.ts'
import { nameApplication } from '../setup/application-setup.ts'
import { createProtectedStorage } from '../setup/protected-storage.ts'

const watchMs = 2_000

/** Keeps the Local agents working from login on. A host that somebody else has started is only watched. */
export function runLocalAgentSupervisor(platform: Platform, runtime: ShippedRuntime | null): void {
  const { app } = platform
  nameApplication(platform)
  const userData = app.folder('userData')
  const ending = new AbortController()
  const isEnding = () => ending.signal.aborted
  let child: ChildProcess | null = null
  let starting: Promise<RunningHost | null> = Promise.resolve(null)

  async function endChild(own: ChildProcess): Promise<void> {
    const running = await starting.catch(() => null)
    if (own.exitCode !== null || own.signalCode !== null) return
    try {
      if (running?.hello.pid !== own.pid) throw new Error('The host never answered')
      await running!.client.request('shutdown', { expectedPid: own.pid! })
    } catch {
      own.kill()
    }
  }

  async function end(code: number): Promise<void> {
    if (isEnding()) return
    ending.abort(new Error('The supervisor is ending'))
    await starting.catch(() => null)
    if (child) await endChild(child)
    process.exit(code)
  }

  async function watch({ client, hello }: RunningHost): Promise<number> {
    for (;;) {
      await pause(watchMs, ending.signal)
      if (!(await isLocalStartupEnabled(userData))) return 0
      const now = await greetPatiently(client)
      if (now.pid !== hello.pid || now.build !== hello.build) return 1
    }
  }

  async function supervise(): Promise<number> {
    if (!runtime || !app.isPackaged || !(await isLocalStartupEnabled(userData)) || isEnding()) return 0
    starting = startLocalHost({
      userData,
      nodeExecutable: app.interpreter,
      runtime,
      findProxy: createProxyLookup(process.env, platform.network),
      replaceOldBuild: false,
      supervised: (started) => (child = started),
    })
    const running = (await starting)!
    if (running.hello.pid === child?.pid) {
      const protection = createProtectedStorage(platform.secretStore, app.platform, { onlyExistingKey: true })
      const folder = mainProfileDirectory(userData)
      await createProviderKeyStore(join(folder, 'provider-keys'), protection).restoreInBackground(running.client)
      await createMcpSignInKey(join(folder, 'mcp-sign-ins.key'), protection)(running.client).catch(() => undefined)
    }
    return watch(running)
  }

  app.onBeforeQuit((request) => {
    request.cancel()
    void end(0)
  })
  supervise().then(end, (error: unknown) => {
    if (!isEnding()) console.error(error)
    return end(1)
  })
}
