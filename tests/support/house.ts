import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { findBrowserProgram } from '#platform/linux/find-chromium.ts'
import { createStandInService, type StandInOptions, type StandInService } from '../../service/create-service.ts'
import { type Application, type ApplicationOptions, startApplication } from './application.ts'
import { type Desktop, openDesktop } from './desktop.ts'
import { endProcessesOf } from './processes-of.ts'

export { call } from './call.ts'

/** Waits for a check to pass. The machine may be busy, so it waits long. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, 20_000)

const frugalBrowser = {
  QUILLMAR_CHROMIUM: join(import.meta.dirname, 'frugal-chromium.sh'),
  TEST_CHROMIUM: findBrowserProgram(),
}

export interface House {
  readonly service: StandInService
  readonly origin: string
  /** Outlives the application, so that it can start again where it was. */
  readonly dataFolder: string
  start(options?: Partial<ApplicationOptions>): Promise<Application>
  /** For `start`, whose window is then a real one. */
  openDesktop(size?: string): Promise<Desktop>
  /** What the default browser was asked to open. */
  openedAddresses(): Promise<readonly string[]>
  /** Ends everything that was started here. */
  close(): Promise<void>
}

/** A service and a data folder of the test's own; everything started here ends with the test. */
export async function buildHouse(options?: StandInOptions): Promise<House> {
  const house = await buildSharedHouse(options)
  onTestFinished(house.close)
  return house
}

/** For several tests, which close it after the last one. */
export async function buildSharedHouse(options: StandInOptions = {}): Promise<House> {
  const service = createStandInService(options)
  const { origin, close } = await service.listen()
  const dataFolder = await mkdtemp(join(tmpdir(), 'quillmar-app-'))
  const opened = join(dataFolder, 'opened-addresses')
  const running: Application[] = []
  const desktops: Desktop[] = []
  return {
    service,
    origin,
    dataFolder,
    async start({ env, ...rest } = {}) {
      const application = await startApplication({
        origin,
        dataFolder,
        // On a desktop there is a mouse, which needs the pixels where they are.
        env: { OPENED_ADDRESSES: opened, ...(!rest.desktop && frugalBrowser), ...env },
        ...rest,
      })
      running.push(application)
      return application
    },
    async openDesktop(size) {
      const desktop = await openDesktop(size)
      desktops.push(desktop)
      return desktop
    },
    async openedAddresses() {
      const text = await readFile(opened, 'utf8').catch(() => '')
      return text.split('\n').filter(Boolean)
    },
    async close() {
      await Promise.all(running.map((application) => application.quit()))
      await Promise.all(desktops.map((desktop) => desktop.close()))
      await endProcessesOf(dataFolder)
      await close()
      // The browser of an application that was killed may still be closing.
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
      // They went on after it, so nothing else tells.
      const failed = running.find((application) => application.output().includes('Unexpected failure:'))
      if (failed) throw new Error(failed.output())
    },
  }
}
