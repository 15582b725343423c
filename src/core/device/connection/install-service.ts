import { join } from 'node:path'
import { installDeviceRuntime } from '../../runtime-archive/install.ts'
import { ensureCurrentDeviceService } from '../service/current-service.ts'
import { type ConnectionOptions, type Currency, current, type RunningService } from './types.ts'

/** Gives the path of the service's program, installed for this profile. */
export async function installService({
  profile,
  runtime,
}: Pick<ConnectionOptions, 'profile' | 'runtime'>): Promise<string> {
  if (!runtime) throw new Error('This build does not include the local device runtime')
  const { serviceEntry } = await installDeviceRuntime({
    bundledDirectory: runtime.directory,
    cacheDirectory: join(profile.dataDirectory, 'runtimes'),
    expected: runtime.source,
  })
  return serviceEntry
}

export async function ensureService(
  { profile, executable, findProxy }: ConnectionOptions,
  { token, entrypoint }: RunningService,
  currency: Currency,
): Promise<void> {
  const { appData, channel, apiOrigin } = profile
  const { signal, assertCurrent } = currency
  await current(
    currency,
    ensureCurrentDeviceService(
      { appData, channel, apiOrigin, token, executable, entrypoint, findProxy, signal },
      assertCurrent,
    ),
  )
}
