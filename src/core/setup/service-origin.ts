import { buildSettings } from '#shared/build-settings.ts'
import { isLoopbackHost } from '#shared/web-address.ts'

/** Scheme, host and port of the service. Tokens travel there, so plain HTTP is for this machine only. */
export function serviceOriginFrom(environment: NodeJS.ProcessEnv): string {
  return safeOrigin(environment.QUILLMAR_DESKTOP_ORIGIN ?? buildSettings.productionOrigin)
}

/** The voice provider, which the page speaks to itself. */
export function voiceOriginFrom(environment: NodeJS.ProcessEnv): string {
  return safeOrigin(environment.QUILLMAR_VOICE_ORIGIN ?? buildSettings.voiceOrigin)
}

function safeOrigin(address: string): string {
  const url = new URL(address)
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname))
  if (!isSafe) throw new Error('Quillmar requires HTTPS or a local development server')
  return url.origin
}
