import type { WindowOptions } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { picturePath } from './embedded-view/pictures.ts'
import { deliveryPath, type PageDeliveries } from './page-deliveries.ts'
import { documentHeaders, pageHeaders, readPageFile } from './page-files.ts'

export interface PageRequests {
  install(): Promise<unknown>
}

export interface PageRequestsOptions {
  readonly session: DevToolsSession
  readonly pageId: string
  readonly pageAddress: string
  readonly window: Pick<WindowOptions, 'pageOrigin' | 'pageFolder' | 'document' | 'permissions' | 'allowLoopback'>
  readonly deliveries: PageDeliveries
  /** No document of ours is given out before. */
  mayShow(): Promise<unknown>
  /** For the next picture of the web page that is shown in ours. It stays open until there is one. */
  onPictureRequested(requestId: string): void
  /** Our own page is about to be shown anew. */
  onLoading(): void
  onRefused(address: string): void
}

interface PausedRequest {
  readonly requestId: string
  readonly frameId: string
  readonly resourceType: string
  readonly request: { readonly url: string }
}

/** Answers every request for our origin and lets no other document load. */
export function createPageRequests(options: PageRequestsOptions): PageRequests {
  const { session, window } = options
  const headers = pageHeaders(window)

  const fulfil = (
    requestId: string,
    status: number,
    fields: Record<string, string>,
    body: Uint8Array,
    canWait?: boolean,
  ) => {
    const responseHeaders = Object.entries(fields).map(([name, value]) => ({ name, value }))
    return session.send('Fetch.fulfillRequest', { requestId, responseCode: status, responseHeaders, body }, canWait)
  }

  const refuse = (requestId: string) => session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })

  const respond = async ({ requestId, frameId, resourceType, request }: PausedRequest) => {
    const url = new URL(request.url)
    if (resourceType === 'Document') {
      const isMainFrame = frameId === options.pageId
      if (!isMainFrame || url.origin + url.pathname !== options.pageAddress) {
        if (isMainFrame) options.onRefused(request.url)
        return refuse(requestId)
      }
      await options.mayShow()
      options.onLoading()
      const document = await window.document?.()
      if (document) return fulfil(requestId, 200, { ...headers, ...documentHeaders }, document)
    }
    // Each is given out once, so only to our scripts: a message can name any address as that of its picture.
    if (resourceType === 'XHR' || resourceType === 'Fetch') {
      if (url.pathname === picturePath) return options.onPictureRequested(requestId)
      if (url.pathname.startsWith(deliveryPath)) {
        const piece = options.deliveries.take(url.pathname, url.search)
        return fulfil(requestId, piece ? 200 : 404, { 'Cache-Control': 'no-store' }, piece ?? new Uint8Array())
      }
    }
    const file = await readPageFile(window.pageFolder, url.pathname)
    if (!file) return fulfil(requestId, 404, {}, new Uint8Array())
    // The page's own calls are answered between its files.
    return fulfil(requestId, 200, { ...headers, ...file.headers }, file.body, true)
  }

  session.on<PausedRequest>('Fetch.requestPaused', (event) => {
    respond(event)
      .catch(() => refuse(event.requestId))
      // The document that asked is gone.
      .catch(() => undefined)
  })

  return {
    install: () =>
      session.send('Fetch.enable', {
        patterns: [{ urlPattern: `${window.pageOrigin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
      }),
  }
}
