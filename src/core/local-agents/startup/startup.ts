import { rm } from 'node:fs/promises'
import type { LocalStartupStatus } from '#bridge/local-agents.ts'
import { isHostUnreachable } from '#machine/local-agents/client.ts'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { createPrivateFile } from '#machine/private-files.ts'
import type { LocalHostAnswer, LocalHostRequester } from '#shared/local-agents/methods.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { BackgroundStartup } from '../../login-services/resolve.ts'
import { mainProfileDirectory } from '../host/start-host.ts'
import { isLocalStartupEnabled, startupMarker } from './marker.ts'

/** Whether the Local agents work without the window, and from login on. */
export interface LocalStartup {
  enabled(): Promise<boolean>
  status(): Promise<LocalStartupStatus>
  set(isEnabled: boolean): Promise<LocalStartupStatus>
  /** Off also turns the start at login off. */
  setBackground(isEnabled: boolean): Promise<LocalHostAnswer<'setBackground'>>
  pauseForUpdate(): Promise<void>
  /** Puts back what the person wants and is not there. */
  reconcile(): Promise<void>
  /** Leaves nothing that goes on without the window. */
  uninstall(): Promise<void>
}

export function createLocalStartup(options: {
  readonly userData: string
  readonly client: LocalHostRequester
  installation(): Promise<BackgroundStartup>
}): LocalStartup {
  const { userData, client, installation } = options
  const marker = startupMarker(userData)
  const changes = createSerialQueue()
  const enabled = () => isLocalStartupEnabled(userData)

  async function read(): Promise<LocalStartupStatus> {
    const { startup, unavailable } = await installation()
    const isEnabled = await enabled()
    return {
      enabled: isEnabled,
      running: isEnabled && ((await startup?.running()) ?? false),
      ...(!startup && { unavailable }),
    }
  }

  async function turnOn(): Promise<void> {
    const { startup, unavailable, remove } = await installation()
    if (!startup) throw new Error(unavailable)
    if (!(await client.request('background'))) {
      throw new Error('Enable background operation before starting Local agents at login')
    }
    await resolveLocalProfile(mainProfileDirectory(userData))
    const isNew = await createPrivateFile(marker, '')
    try {
      if (!(await startup.running())) await startup.install()
    } catch (error) {
      if (isNew) {
        await rm(marker, { force: true })
        await remove().catch(() => undefined)
      }
      throw error
    }
  }

  async function turnOff(): Promise<void> {
    await rm(marker, { force: true })
    await (await installation()).remove()
  }

  return {
    enabled,
    async status() {
      await changes.idle()
      return read()
    },
    set: (isEnabled) =>
      changes.run(async () => {
        await (isEnabled ? turnOn() : turnOff())
        return read()
      }),
    setBackground: (isEnabled) =>
      changes.run(async () => {
        if (isEnabled) return client.request('setBackground', { enabled: true })
        await rm(marker, { force: true })
        try {
          return await client.request('setBackground', { enabled: false })
        } finally {
          await turnOff()
        }
      }),
    pauseForUpdate: () =>
      changes.run(async () => {
        if (await enabled()) await (await installation()).remove()
      }),
    reconcile: () =>
      changes.run(async () => {
        if (!(await enabled())) return
        const { startup } = await installation()
        if (startup && !(await startup.installed())) await startup.install()
      }),
    uninstall: () =>
      changes.run(async () => {
        try {
          // An open window may start the host anew, which then ends with it.
          await client.request('setBackground', { enabled: false })
        } catch (error) {
          if (!isHostUnreachable(error)) throw error
        } finally {
          await turnOff()
        }
      }),
  }
}
