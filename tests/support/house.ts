import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { createStandInService, type StandInOptions, type StandInService } from '../../service/create-service.ts'
import type { BridgeOperations, OperationName } from '#bridge/operations.ts'
import { type Application, type ApplicationOptions, startApplication } from './application.ts'

export interface House {
  readonly service: StandInService
  readonly origin: string
  /** Outlives the application, so that it can start again where it was. */
  readonly dataFolder: string
  start(options?: Partial<ApplicationOptions>): Promise<Application>
  /** What the default browser was asked to open. */
  openedAddresses(): Promise<readonly string[]>
}

/** A service and a data folder of the test's own; everything started here ends with the test. */
export async function buildHouse(options: StandInOptions = {}): Promise<House> {
  const service = createStandInService(options)
  const { origin, close } = await service.listen()
  const dataFolder = await mkdtemp(join(tmpdir(), 'quillmar-app-'))
  const opened = join(dataFolder, 'opened-addresses')
  const running: Application[] = []
  onTestFinished(async () => {
    await Promise.all(running.map((application) => application.quit()))
    await close()
    await rm(dataFolder, { recursive: true, force: true })
  })
  return {
    service,
    origin,
    dataFolder,
    async start({ env, ...rest } = {}) {
      const application = await startApplication({
        origin,
        dataFolder,
        env: { OPENED_ADDRESSES: opened, ...env },
        ...rest,
      })
      running.push(application)
      return application
    },
    async openedAddresses() {
      const text = await readFile(opened, 'utf8').catch(() => '')
      return text.split('\n').filter(Boolean)
    },
  }
}

export interface Failure {
  readonly failed: string
  readonly kind: string
}

/** Calls the page's own bridge; a rejection comes back as its message and kind. */
export function call<Name extends OperationName>(
  { page }: Pick<Application, 'page'>,
  name: Name,
  ...args: Parameters<BridgeOperations[Name]>
): Promise<ReturnType<BridgeOperations[Name]> | Failure> {
  return page.evaluate(
    async ([operation, values]) => {
      const bridge = (globalThis as unknown as { quillmar: Record<string, (...all: unknown[]) => Promise<unknown>> })
        .quillmar
      try {
        return (await bridge[operation]!(...values)) as never
      } catch (error) {
        const { message, kind } = error as Error & { kind: string }
        return { failed: message, kind } as never
      }
    },
    [name, args as readonly unknown[]] as const,
  )
}
