import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Platform } from '#platform/contract.ts'
import { type ChannelIdentity, channelIdentityFor } from '#shared/channel-identity.ts'
import { applicationDataDirectory } from './application-data.ts'
import { createProtectedStorage, type ProtectedStorage } from './protected-storage.ts'
import { serviceOriginFrom, voiceOriginFrom } from './service-origin.ts'

export interface ApplicationSetup {
  readonly identity: ChannelIdentity
  readonly protection: ProtectedStorage
  readonly origin: string
  readonly voiceOrigin: string
}

/** What everything later relies on. Null when this start has done its work already: another instance runs. */
export async function setUpApplication(
  platform: Platform,
  environment: NodeJS.ProcessEnv,
): Promise<ApplicationSetup | null> {
  const { app } = platform
  if (app.isInstallerEvent()) return null
  const protection = createProtectedStorage(platform.secretStore, app.platform)
  const identity = channelIdentityFor(app.isPackaged ? 'release' : 'dev')
  app.setName(identity.name)
  app.setFolder('applicationData', applicationDataDirectory(app.arguments, app.folder('applicationData'), app.platform))
  const userData = join(app.folder('applicationData'), identity.name)
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  app.setFolder('userData', userData)
  if (identity.channel !== 'release') {
    const browsingData = join(userData, 'browser')
    mkdirSync(browsingData, { recursive: true, mode: 0o700 })
    app.setFolder('browsingData', browsingData)
  }
  const origin = serviceOriginFrom(environment)
  const voiceOrigin = voiceOriginFrom(environment)
  return (await app.requestSingleInstanceLock()) ? { identity, protection, origin, voiceOrigin } : null
}
