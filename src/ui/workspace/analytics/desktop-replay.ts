import type { SendTimingReport } from '#ui/state/controller/send-timing.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import {
  type AnalyticsEvent,
  analyticsEventAllowList,
  analyticsProviderAllowList,
  filterAnalyticsEvent,
  sendTimingEvent,
} from './analytics-events.ts'
import { type AnalyticsClient, analyticsIdentityOf, followRecordingIdentity } from './recording-identity.ts'

/** What the person did with a local agent. */
export interface LocalAgentEvent {
  readonly name: string
  readonly provider?: string
  /** Of the sign-in under which it happened. */
  readonly generation: number
}

export interface ReplayServices {
  /** Every event must go through `filter` before it is sent; null drops it. */
  createClient(key: string, filter: (event: AnalyticsEvent) => AnalyticsEvent | null): AnalyticsClient
  onLocalAgentEvent?(listener: (event: LocalAgentEvent) => void): () => void
  /** Reported in place of every address. */
  readonly pageAddress: string
}

/** Starts product analytics, and gives what takes the timing of each send. */
export function startDesktopReplay(
  workspace: Pick<WorkspaceController, 'getShellSnapshot' | 'subscribeShell'>,
  key: string,
  signal: AbortSignal,
  { createClient, onLocalAgentEvent, pageAddress }: ReplayServices,
): (report: SendTimingReport) => void {
  const client = createClient(key, (event) => filterAnalyticsEvent(event, pageAddress))

  const capture = (name: string, properties: object) => {
    const identity = analyticsIdentityOf(workspace.getShellSnapshot())
    if (!identity || signal.aborted) return
    try {
      client.capture(name, { ...properties, ...identity })
    } catch {
      // Nobody's work depends on it.
    }
  }
  const stopRecording = followRecordingIdentity(workspace, client, document.body)
  const stopListening = onLocalAgentEvent?.(({ name, provider, generation }) => {
    const { navigationGeneration } = workspace.getShellSnapshot().session
    if (generation !== navigationGeneration || !analyticsEventAllowList.has(name)) return
    capture(name, analyticsProviderAllowList.has(provider) ? { provider } : {})
  })
  signal.addEventListener('abort', () => {
    stopListening?.()
    stopRecording()
  })
  return (report) => capture(sendTimingEvent, report)
}
