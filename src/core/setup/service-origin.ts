import { buildSettings } from '#shared/build-settings.ts'
import { isLoopbackHost } from '#shared/web-address.ts'

/** Scheme, host and port of the service. Tokens travel there, so plain HTTP is for this machine only. */
export function serviceOriginFrom(environment: NodeJS.ProcessEnv): string {
  const url = new URL(environment.QUILLMAR_DESKTOP_ORIGIN ?? buildSettings.productionOrigin)
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname))
  if (!isSafe) throw new Error('Quillmar requires HTTPS or a local development server')
  return url.origin
}
