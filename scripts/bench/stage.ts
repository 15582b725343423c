import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createStandInService, type StandInOptions, type StandInService } from '../../service/create-service.ts'
import { type Application, startApplication } from '../../tests/support/application.ts'
import { call } from '../../tests/support/call.ts'
import { inTime } from './in-time.ts'

export interface Stage {
  readonly service: StandInService
  readonly origin: string
  readonly application: Application
}

/** Runs a measurement in the signed-in application against a stand-in service of its own. */
export async function onStage(
  options: StandInOptions,
  measure: (stage: Stage) => Promise<void>,
  prepare: (service: StandInService, dataFolder: string) => void | Promise<void> = () => undefined,
): Promise<void> {
  const service = createStandInService(options)
  const dataFolder = await mkdtemp(join(tmpdir(), 'quillmar-bench-'))
  const { origin, close } = await service.listen()
  try {
    await prepare(service, dataFolder)
    const application = await inTime('the window', () => startApplication({ origin, dataFolder }))
    try {
      await inTime('the sign-in', () => call(application, 'signIn'))
      await measure({ service, origin, application })
    } finally {
      await inTime('the end of the application', application.quit)
    }
  } finally {
    await close()
    await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 })
  }
}
