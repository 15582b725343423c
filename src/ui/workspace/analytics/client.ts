import { posthog } from 'posthog-js/dist/module.no-external'
import 'posthog-js/dist/posthog-recorder'
import { isObject } from '#shared/checks.ts'
import type { AnalyticsEvent } from './analytics-events.ts'
import { maskReplayAttribute } from './clean-recording.ts'
import type { AnalyticsClient } from './recording-identity.ts'

export interface AnalyticsHosts {
  readonly ingestion: string
  readonly website: string
}

/** Nothing of what is in them is recorded, only their size. */
const blockedElements =
  'img, picture, svg, video, audio, canvas, iframe, object, embed, webview, input[type="hidden"], input[type="file"], [data-sensitive]'

/** Starts the client with everything off that it would do by itself. */
export function createAnalyticsClient(
  key: string,
  { ingestion, website }: AnalyticsHosts,
  pageAddress: string,
  filter: (event: AnalyticsEvent) => AnalyticsEvent | null,
): AnalyticsClient {
  posthog.init(key, {
    api_host: ingestion,
    ui_host: website,
    persistence: 'memory',
    reuseAnonymousId: true,
    advanced_disable_feature_flags: true,
    autocapture: false,
    rageclick: false,
    capture_pageview: false,
    capture_pageleave: false,
    capture_dead_clicks: false,
    capture_exceptions: false,
    capture_performance: false,
    capture_heatmaps: false,
    enable_recording_console_log: false,
    disable_surveys: true,
    disable_product_tours: true,
    disable_conversations: true,
    disable_web_experiments: true,
    disable_external_dependency_loading: true,
    disable_session_recording: true,
    save_referrer: false,
    save_campaign_params: false,
    get_current_url: () => pageAddress,
    before_send: (event) => (isObject(event) ? (filter(event as AnalyticsEvent) as typeof event | null) : null),
    session_recording: {
      sampleRate: 1,
      // The filter reads what is recorded.
      compress_events: false,
      maskAllInputs: true,
      maskTextSelector: '*',
      maskAttributeFn: maskReplayAttribute,
      blockSelector: blockedElements,
      inlineStylesheet: true,
      recordCrossOriginIframes: false,
      captureJsonLd: false,
      captureCanvas: { recordCanvas: false },
      recordHeaders: false,
      recordBody: false,
      maskCapturedNetworkRequestFn: (request) => ({ ...request, name: pageAddress }),
    },
  })
  return {
    capture: (event, properties) => void posthog.capture(event, { ...properties }),
    identify: (distinctId, properties) => posthog.identify(distinctId, properties),
    reset: () => posthog.reset(),
    startRecording: () =>
      posthog.startSessionRecording({ sampling: true, linked_flag: true, url_trigger: true, event_trigger: true }),
    stopRecording: () => posthog.stopSessionRecording(),
  }
}
