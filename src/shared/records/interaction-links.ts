import { parseWebAddress } from '../web-address.ts'

/** An address of the service: https, or http while it runs on this machine. */
function parseServiceLink(value: unknown): URL | null {
  if (typeof value !== 'string' || value.length > 2048) return null
  const url = parseWebAddress(value)
  const isLocal = url?.hostname === 'localhost' || url?.hostname === '127.0.0.1'
  return url?.protocol === 'https:' || isLocal ? url : null
}

/** The page where a user connects Slack, as the URL parser writes its address, or null. */
export function slackInstallUrl(value: unknown): string | null {
  const url = parseServiceLink(value)
  return url?.pathname === '/api/slack/install' && !url.href.includes('#') ? url.href : null
}

export function deepScanUrl(value: unknown, scanId: string): string | null {
  const url = parseServiceLink(value)
  return url?.pathname.endsWith(`/ostrel/deepscan/${scanId}`) ? url.href : null
}
