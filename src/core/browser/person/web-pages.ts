import { parseWebAddress } from '#shared/web-address.ts'

const thisMachine =
  /^(?:localhost|.+\.localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[::1?\]|\[::ffff:(?:7f[0-9a-f]{2}:[0-9a-f]+|0:0)\])$/

/**
 * Whether an agent may see the page. The browser answers its remote debugging as a web site too, which lists every tab
 * and closes them, so that one is none, whatever this machine is called there.
 */
export function isOpenPage(address: string, endpoint: string): boolean {
  const url = parseWebAddress(address)
  if (!url) return false
  const debugging = new URL(endpoint)
  // A port that is usual for its scheme is left out.
  const port = url.port || (url.protocol === 'https:' ? '443' : '80')
  return port !== (debugging.port || '80') || !thisMachine.test(url.hostname.replace(/\.$/, ''))
}
