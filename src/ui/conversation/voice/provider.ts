import { buildSettings } from '#shared/build-settings.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'

/** The page speaks to the provider itself, with a short-lived credential that the service hands out. */
const origin = pageBridge.appInfo?.voiceOrigin ?? buildSettings.voiceOrigin

/** Offers an audio connection, and gives the provider's side of it. */
export async function answerCallOffer(offer: string, credential: string, signal: AbortSignal): Promise<string> {
  const response = await fetch(`${origin}/v1/realtime/calls`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${credential}`, 'Content-Type': 'application/sdp' },
    body: offer,
    signal,
  })
  if (!response.ok) throw new Error(`The voice provider answered ${response.status}`)
  return response.text()
}

export function openTranscriptionSocket(credential: string): WebSocket {
  const address = `${origin.replace(/^http/, 'ws')}/v1/realtime?intent=transcription`
  return new WebSocket(address, ['realtime', `openai-insecure-api-key.${credential}`])
}

/** Null when the provider sent anything but a record. */
export function parseProviderEvent(data: unknown): Record<string, unknown> | null {
  const event = parseJson(String(data))
  return isObject(event) ? event : null
}
