import { parseWebAddress } from '#shared/web-address.ts'
import type { DevToolsSession } from '../../devtools/connection.ts'
import { clipboardAddress } from './partition-clipboard.ts'

/** The request of a window that was refused. The page that wanted it makes it in its own place. */
export interface WholeRequest {
  readonly address: string
  readonly method: string
  readonly headers: readonly { readonly name: string; readonly value: string }[]
  /** In base64. */
  readonly body: string | undefined
}

/** Who answers for a page. */
export interface PageOwner {
  /** Gives what is to take the place of the page's own request, if there is something: another one, or an address. */
  mayNavigate(address: string): boolean | WholeRequest | Promise<string>
  /** The page, or a frame in it, wanted a window of its own. */
  openWindow?(frameId: string, request: WholeRequest): void
  signIn?(address: string): Promise<{ username: string; password: string } | null>
  downloadRefused?(): void
}

export interface DocumentGuard {
  install(): Promise<unknown>
  add(pageId: string, owner: PageOwner): void
  /** A click there asks for a new tab. Of such a window the browser does not say who opens it. */
  announceWindow(opener: WindowOpener): void
  remove(pageId: string): void
  /** Downloads of frames are told to the page that is seen. */
  setFront(pageId: string): void
  clipboardOpened(): void
}

interface TargetInfo {
  readonly targetId: string
  readonly type: string
  readonly url: string
  readonly openerId?: string
  readonly openerFrameId?: string
}

export type WindowOpener = Required<Pick<TargetInfo, 'url' | 'openerId' | 'openerFrameId'>>

interface PausedRequest {
  readonly requestId: string
  readonly frameId: string
  readonly request: {
    readonly url: string
    readonly urlFragment?: string
    readonly method: string
    readonly headers: Readonly<Record<string, string>>
    readonly postDataEntries?: readonly { readonly bytes?: string }[]
  }
}

/** A window without an address of its own has so long to get one. */
const emptyWindowMs = 5000

const joinedBody = (entries: readonly { readonly bytes?: string }[] = []) =>
  entries.length === 0
    ? undefined
    : Buffer.concat(entries.map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'))).toString('base64')

/**
 * Sees every document that any page of the browser asks for, also in frames, redirects and new windows, before its request
 * leaves. A page that we did not open is closed, and its opener hears what it wanted.
 */
export function guardDocuments(browser: DevToolsSession): DocumentGuard {
  const owners = new Map<string, PageOwner>()
  const targets = new Map<string, TargetInfo>()
  let announced: WindowOpener | null = null
  let front: string | null = null
  let isClipboardOpen = false

  const closeTarget = (targetId: string) => {
    browser.send('Target.closeTarget', { targetId }).catch(() => undefined)
  }

  browser.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => {
    targets.set(targetInfo.targetId, targetInfo)
    if (targetInfo.type !== 'page') return
    setTimeout(() => {
      const isLeftOver = targets.has(targetInfo.targetId) && !owners.has(targetInfo.targetId)
      if (isLeftOver) closeTarget(targetInfo.targetId)
    }, emptyWindowMs).unref()
  })
  browser.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => targets.delete(targetId))

  const refuse = (requestId: string) => browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  const decide = async ({ requestId, frameId, request }: PausedRequest) => {
    const address = request.url + (request.urlFragment ?? '')
    if (address === clipboardAddress && !isClipboardOpen) {
      return browser.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
        body: Buffer.from('<body contenteditable>'),
      })
    }
    const owner = owners.get(frameId)
    const target = targets.get(frameId)
    if (!owner && target?.type === 'page') {
      await refuse(requestId)
      closeTarget(frameId)
      if (!parseWebAddress(address)) return
      const isAnnounced = !target.openerId && target.url === announced?.url
      const { openerId = '', openerFrameId = '' } = isAnnounced ? announced! : target
      return owners.get(openerId)?.openWindow?.(openerFrameId, {
        address,
        method: request.method,
        // A page that keeps its own address to itself sends none. Left out, it would be added.
        headers: Object.entries({ Referer: '', ...request.headers }).map(([name, value]) => ({ name, value })),
        body: joinedBody(request.postDataEntries),
      })
    }
    const answer = parseWebAddress(address) !== null && (await (owner?.mayNavigate(address) ?? true))
    if (answer === false) return refuse(requestId)
    if (answer === true || answer === address) return browser.send('Fetch.continueRequest', { requestId })
    if (typeof answer === 'string') {
      const responseHeaders = [{ name: 'Location', value: answer }]
      return browser.send('Fetch.fulfillRequest', { requestId, responseCode: 302, responseHeaders })
    }
    const { method, headers, body } = answer
    return browser.send('Fetch.continueRequest', { requestId, method, headers, ...(body && { postData: body }) })
  }
  browser.on<PausedRequest>('Fetch.requestPaused', (event) => {
    decide(event)
      .catch(() => refuse(event.requestId))
      // The page is gone.
      .catch(() => undefined)
  })

  browser.on<{
    requestId: string
    frameId: string
    request: { url: string }
  }>('Fetch.authRequired', async ({ requestId, frameId, request }) => {
    // Only the page itself asks: what a frame asks would get what the person is typing into the page around it.
    const answer = await owners
      .get(frameId)
      ?.signIn?.(request.url)
      .catch(() => null)
    const authChallengeResponse = answer ? { response: 'ProvideCredentials', ...answer } : { response: 'CancelAuth' }
    browser.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined)
  })
  browser.on<{ frameId: string }>('Browser.downloadWillBegin', ({ frameId }) => {
    const owner = owners.get(frameId) ?? owners.get(front ?? '')
    owner?.downloadRefused?.()
  })

  return {
    install: () =>
      Promise.all([
        browser.send('Target.setDiscoverTargets', { discover: true }),
        browser.send('Fetch.enable', {
          handleAuthRequests: true,
          patterns: [{ urlPattern: '*', resourceType: 'Document' }],
        }),
      ]),
    add: (pageId, owner) => void owners.set(pageId, owner),
    announceWindow: (opener) => void (announced = opener),
    remove(pageId) {
      owners.delete(pageId)
      if (front === pageId) front = null
    },
    setFront: (pageId) => void (front = pageId),
    clipboardOpened: () => void (isClipboardOpen = true),
  }
}
