import { isObject } from '#shared/checks.ts'
import { isLoopbackHost, parseBrowserUrl } from '#shared/web-address.ts'

/** The address of a page of the service. What only looks like a path may resolve to another site. */
export function checkWebPath(path: unknown, origin: string): string {
  const url = typeof path === 'string' && path.startsWith('/') ? URL.parse(path, origin) : null
  if (url?.origin !== origin) throw new Error('Invalid Quillmar path')
  return url.href
}

export function checkIntegrationAuthorizationUrl(
  authorization: unknown,
  generation: number,
  isSignedIn: boolean,
): string {
  if (
    !isSignedIn ||
    !isObject(authorization) ||
    typeof authorization.url !== 'string' ||
    authorization.generation !== generation
  ) {
    throw new Error('Sign-in changed. Open the store again to connect.')
  }
  const url = parseBrowserUrl(authorization.url)
  if (url.protocol !== 'https:' && !isLoopbackHost(url.hostname)) throw new Error('App authorization requires HTTPS')
  return url.href
}
