import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream/promises'
import type { Fetch } from '../service/platform-fetch.ts'
import { checkUpdateFeed, type Release } from './feed.ts'

export interface DownloadProgress {
  readonly receivedBytes: number
  readonly totalBytes?: number | undefined
  readonly complete: boolean
}

export interface UpdateDownload {
  /** The feed that the update framework reads. */
  readonly url: string
  dispose(): void
}

export type StartUpdateDownload = (
  release: Release,
  onProgress: (progress: DownloadProgress) => void,
) => Promise<UpdateDownload>

const downloadLimitMs = 20 * 60 * 1000
const progressIntervalMs = 250

function feedOf({ version, url }: Release) {
  return { currentRelease: version, releases: [{ version, updateTo: { version, name: version, url } }] }
}

function announcedLength(headers: Headers): number | undefined {
  const length = Number(headers.get('content-length'))
  return Number.isSafeInteger(length) && length > 0 ? length : undefined
}

/**
 * Hands one release to the update framework from this machine, since the framework says nothing of a download's
 * progress. The archive passes through without being held in memory.
 */
export function createUpdateDownloadBridge(fetch: Fetch, downloadOrigin?: string): StartUpdateDownload {
  return async (wanted, onProgress) => {
    const release = checkUpdateFeed(feedOf(wanted), 'darwin-arm64', downloadOrigin)
    // Loading it takes a good part of the application's start, which seldom needs it.
    const { createServer } = await import('node:http')
    const prefix = `/${randomBytes(24).toString('hex')}`
    const disposal = new AbortController()
    let isTaken = false

    async function passArchive(response: ServerResponse): Promise<void> {
      const closed = new AbortController()
      response.once('close', () => closed.abort())
      const answer = await fetch(release.url, {
        redirect: 'error',
        headers: { 'Accept-Encoding': 'identity' },
        signal: AbortSignal.any([disposal.signal, closed.signal, AbortSignal.timeout(downloadLimitMs)]),
      })
      if (answer.status !== 200 || !answer.body) {
        await answer.body?.cancel()
        throw new Error('Update download unavailable')
      }
      const totalBytes = announcedLength(answer.headers)
      let receivedBytes = 0
      let reportedAt = performance.now()
      response.setHeader('Content-Type', 'application/zip')
      if (totalBytes !== undefined) response.setHeader('Content-Length', totalBytes)
      onProgress({ receivedBytes, totalBytes, complete: false })

      async function* counted(chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          receivedBytes += chunk.byteLength
          if (performance.now() - reportedAt >= progressIntervalMs) {
            reportedAt = performance.now()
            onProgress({ receivedBytes, totalBytes, complete: false })
          }
          yield chunk
        }
        if (totalBytes !== undefined && receivedBytes !== totalBytes) throw new Error('Incomplete update download')
      }
      await pipeline(answer.body, counted, response)
      if (!disposal.signal.aborted) onProgress({ receivedBytes, totalBytes, complete: true })
    }

    async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
      // Only who was told the address by us may ask, not a page that guessed the port.
      if (disposal.signal.aborted || request.method !== 'GET' || request.headers.host !== host) {
        response.writeHead(403).end()
        return
      }
      response.setHeader('Cache-Control', 'no-store')
      if (request.url === `${prefix}/releases.json`) {
        response.setHeader('Content-Type', 'application/json')
        response.end(JSON.stringify(feedOf({ version: release.version, url: `http://${host}${prefix}/update.zip` })))
      } else if (request.url !== `${prefix}/update.zip`) {
        response.writeHead(404).end()
      } else if (isTaken) {
        response.writeHead(409).end()
      } else {
        isTaken = true
        await passArchive(response)
      }
    }

    const server = createServer((request, response) => {
      answer(request, response).catch(() => {
        if (response.headersSent) response.destroy()
        else response.writeHead(502, { 'Content-Length': 0 }).end()
      })
    })
    server.unref()
    const listening = Promise.withResolvers<void>()
    server.once('error', listening.reject)
    server.listen(0, '127.0.0.1', listening.resolve)
    await listening.promise
    const address = server.address() as AddressInfo | null
    if (!address) throw new Error('Update bridge unavailable')
    const host = `127.0.0.1:${address.port}`

    return {
      url: `http://${host}${prefix}/releases.json`,
      dispose() {
        disposal.abort()
        server.close()
        server.closeAllConnections()
      },
    }
  }
}
