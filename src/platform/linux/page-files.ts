import { extname } from 'node:path'
import type { WindowOptions } from '../contract.ts'

export interface PageFile {
  readonly body: Uint8Array
  readonly headers: Readonly<Record<string, string>>
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.wasm': 'application/wasm',
  '.txt': 'text/plain; charset=utf-8',
}

/** For a document that lies in no file. */
export const documentHeaders = { 'Content-Type': types['.html']!, 'Cache-Control': 'no-store' }

/** The build names these files by their content, so a reload need not read and compile them again. */
const lastingFiles = '/assets/'

function contentPolicy(allowLoopback: boolean): string {
  const loopback = (schemes: string[]) =>
    allowLoopback ? schemes.flatMap((scheme) => [` ${scheme}://localhost:*`, ` ${scheme}://127.0.0.1:*`]).join('') : ''
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self'",
    `img-src 'self' https: data: blob:${loopback(['http'])}`,
    `media-src 'self' blob: data:${loopback(['http'])}`,
    `connect-src 'self' https: wss:${loopback(['http', 'ws'])}`,
    "worker-src 'self' blob:",
    "frame-src 'none'",
    "base-uri 'none'",
    // No popups: a new window must never open.
    'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
  ].join('; ')
}

const refusedFeatures =
  'camera display-capture geolocation usb hid serial bluetooth local-fonts window-management idle-detection midi payment'

export function pageHeaders(options: Pick<WindowOptions, 'permissions' | 'allowLoopback'>): Record<string, string> {
  const own = (isAllowed: boolean) => (isAllowed ? '(self)' : '()')
  return {
    'Content-Security-Policy': contentPolicy(options.allowLoopback),
    'Permissions-Policy': [
      `microphone=${own(options.permissions.includes('microphone'))}`,
      `fullscreen=${own(options.permissions.includes('fullscreen'))}`,
      ...refusedFeatures.split(' ').map((feature) => `${feature}=()`),
    ].join(', '),
    'Referrer-Policy': 'no-referrer',
  }
}

/** A file of the page by the path of its address, or null. */
export async function readPageFile(
  { read }: WindowOptions['pageFolder'],
  addressPath: string,
): Promise<PageFile | null> {
  const body = await read(addressPath)
  if (!body) return null
  const headers = {
    'Content-Type': types[extname(addressPath)] ?? 'application/octet-stream',
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': addressPath.startsWith(lastingFiles) ? 'max-age=31536000, immutable' : 'no-cache',
  }
  return { body, headers }
}
