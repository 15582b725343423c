import { buildSettings } from '#shared/build-settings.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { type TrackSendTiming, trackSendTiming } from '#ui/state/controller/send-timing.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { createAnalyticsClient } from './client.ts'
import { startDesktopReplay } from './desktop-replay.ts'

const pageAddress = `${buildSettings.webOrigin}/desktop`

export function startAnalytics(workspace: WorkspaceController, signal: AbortSignal): TrackSendTiming {
  const report = startDesktopReplay(workspace, buildSettings.analyticsKey, signal, {
    createClient: (key, filter) => createAnalyticsClient(key, buildSettings.analyticsHosts, pageAddress, filter),
    pageAddress,
    onLocalAgentEvent: pageBridge.onLocalAgentAnalytics,
  })
  return (options) => trackSendTiming({ ...options, report })
}
