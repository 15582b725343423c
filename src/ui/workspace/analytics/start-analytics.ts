import { buildSettings } from '#shared/build-settings.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { SendTimingReport } from '#ui/state/controller/send-timing.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { createAnalyticsClient } from './client.ts'
import { startDesktopReplay } from './desktop-replay.ts'

const pageAddress = `${buildSettings.webOrigin}/desktop`

export function startAnalytics(
  workspace: WorkspaceController,
  signal: AbortSignal,
): (report: SendTimingReport) => void {
  return startDesktopReplay(workspace, buildSettings.analyticsKey, signal, {
    createClient: (key, filter) => createAnalyticsClient(key, buildSettings.analyticsHosts, pageAddress, filter),
    pageAddress,
    onLocalAgentEvent: pageBridge.onLocalAgentAnalytics,
  })
}
