import { installBridge, type BridgeStart } from '#bridge/install.ts'
import { eventNames, type OperationName } from '#bridge/operations.ts'
import type { PageScript } from '#platform/contract.ts'
import { channelIdentityFor, channels, type Channel } from '#shared/channel-identity.ts'

interface PageScriptOptions {
  readonly apiOrigin: string
  readonly voiceOrigin: string
  readonly channel: Channel
  readonly platform: NodeJS.Platform
  readonly operations: readonly OperationName[]
}

/** What the page finds as its bridge before its own code runs. */
export function createPageScript(options: PageScriptOptions): PageScript {
  const { apiOrigin, voiceOrigin, channel, platform, operations } = options
  const start: BridgeStart = {
    operations,
    events: eventNames,
    arguments: [
      `--quillmar-api-origin=${apiOrigin}`,
      `--quillmar-voice-origin=${voiceOrigin}`,
      `--quillmar-channel=${channel}`,
    ],
    platform,
    names: Object.fromEntries(channels.map((each) => [each, channelIdentityFor(each).name])),
  }
  return { install: installBridge, start }
}
