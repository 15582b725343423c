import { isObject, type JsonObject } from '#shared/checks.ts'
import { cleanRecording } from './clean-recording.ts'

export interface AnalyticsEvent {
  readonly event: string
  readonly properties: JsonObject
  /** What it says of the person. */
  readonly $set?: unknown
  readonly $set_once?: unknown
  readonly $unset?: unknown
}

/** What the person does with local agents. */
export const analyticsEventAllowList: ReadonlySet<string> = new Set([
  'local_agent_created',
  'local_agent_updated',
  'local_agent_deleted',
  'local_thread_created',
  'local_message_sent',
  'local_routine_created',
  'local_routine_updated',
  'local_routine_deleted',
  'local_inference_connection_created',
  'local_inference_connection_updated',
  'local_inference_connection_deleted',
])

export const analyticsProviderAllowList: ReadonlySet<unknown> = new Set(['direct', 'offline', 'codex', 'quillmar'])

export const sendTimingEvent = 'desktop_agent_send_timing'

/** Where something happened is never told. */
const addressProperties = [
  '$pathname',
  '$initial_current_url',
  '$initial_pathname',
  '$session_entry_url',
  '$session_entry_pathname',
  '$session_entry_referrer',
  '$session_entry_referring_domain',
  '$referrer',
  '$referring_domain',
  '$initial_referrer',
  '$initial_referring_domain',
]

function filterLocalEvent(event: AnalyticsEvent): AnalyticsEvent | null {
  const { distinct_id, token, internal_user, provider } = event.properties
  if (typeof distinct_id !== 'string' || distinct_id === '') return null
  const { $set: _, $set_once: __, $unset: ___, ...kept } = event
  return {
    ...kept,
    properties: {
      distinct_id,
      token,
      surface: 'desktop',
      internal_user: internal_user === true,
      ...(analyticsProviderAllowList.has(provider) && { provider }),
    },
  }
}

/**
 * Every event passes here before it leaves the application. Null: it stays. `pageAddress` stands for every place in it.
 */
export function filterAnalyticsEvent(event: AnalyticsEvent, pageAddress: string): AnalyticsEvent | null {
  if (!isObject(event.properties)) return null
  if (analyticsEventAllowList.has(event.event)) return filterLocalEvent(event)
  if (event.event !== '$snapshot' && event.event !== '$identify' && event.event !== sendTimingEvent) return null
  const { $set_once: _, ...kept } = event
  const properties: Record<string, unknown> = { ...event.properties, $current_url: pageAddress, surface: 'desktop' }
  for (const name of addressProperties) delete properties[name]
  if (event.event === '$snapshot') {
    const recording = cleanRecording(properties.$snapshot_data, pageAddress)
    if (recording.length === 0) return null
    properties.$snapshot_data = recording
  }
  return { ...kept, properties }
}
