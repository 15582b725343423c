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

/** Who this process is, and where it keeps its files: the same for the window and for what works without it. */
export function nameApplication({ app }: Platform): ChannelIdentity {
  const identity = channelIdentityFor(app.isPackaged ? 'release' : 'dev')
  app.setName(identity.name)
  app.setFolder('applicationData', applicationDataDirectory(app.arguments, app.folder('applicationData'), app.platform))
  app.setFolder('userData', join(app.folder('applicationData'), identity.name))
  return identity
}

/** What everything later relies on. Null when this start has done its work already: another instance runs. */
export async function setUpApplication(
  platform: Platform,
  environment: NodeJS.ProcessEnv,
): Promise<ApplicationSetup | null> {
  const { app } = platform
  if (app.isInstallerEvent()) return null
  const protection = createProtectedStorage(platform.secretStore, app.platform)
  const identity = nameApplication(platform)
  mkdirSync(app.folder('userData'), { recursive: true, mode: 0o700 })
  if (identity.channel !== 'release') {
    const browsingData = join(app.folder('userData'), 'browser')
    mkdirSync(browsingData, { recursive: true, mode: 0o700 })
    app.setFolder('browsingData', browsingData)
  }
  const origin = serviceOriginFrom(environment)
  const voiceOrigin = voiceOriginFrom(environment)
  return (await app.requestSingleInstanceLock()) ? { identity, protection, origin, voiceOrigin } : null
}
