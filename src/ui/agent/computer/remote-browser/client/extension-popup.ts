import type { Protocol } from 'devtools-protocol'
import type { DevToolsEvent } from '#shared/devtools/calls.ts'
import type { ClientContext } from './context.ts'
import { isExtensionPageOf } from './extension-list.ts'
import type { BrowserExtension, BrowserTarget, RemoteFrame } from './snapshot.ts'

const patienceMs = 5000
const picture = { format: 'jpeg', quality: 85 } as const

export interface ExtensionPopups {
  /** While the popup is attached. */
  readonly session: string | null
  /** The next page of the extension that is not among `known` will be its popup. */
  expect(extension: BrowserExtension, known: ReadonlySet<string>): void
  /** Answers whether the target is a popup of ours, and takes it over when it is the expected one. */
  claim(target: BrowserTarget): boolean
  /** For events of the popup's own session. */
  receive(event: DevToolsEvent): void
  stream(targetId: string): void
  /** Returns false for a target that is no popup. */
  forget(targetId: string): boolean
  close(): void
}

interface Popup {
  readonly targetId: string
  readonly extension: BrowserExtension
  session: string | null
  isStreamed: boolean
  hasFrame: boolean
}

/** What an extension opens above the page when it is run. */
export function createExtensionPopups(
  context: ClientContext,
  onFrame: (frame: RemoteFrame) => void,
  onDialog: (dialog: Protocol.Page.JavascriptDialogOpeningEvent | null) => void,
): ExtensionPopups {
  const { call, page, patch } = context
  let expected: { extension: BrowserExtension; known: ReadonlySet<string>; generation: number } | null = null
  let popup: Popup | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function drop(): Popup | null {
    const dropped = popup
    clearTimeout(timer)
    expected = null
    popup = null
    if (context.getSnapshot().extensionPopup) patch({ extensionPopup: null })
    if (dropped) onDialog(null)
    return dropped
  }

  async function attach(opened: Popup, generation: number): Promise<void> {
    const isCurrent = () => !context.isClosed() && popup === opened && page.generation === generation
    const { sessionId } = await call('Target.attachToTarget', { targetId: opened.targetId, flatten: true })
    if (!isCurrent()) {
      await call('Target.detachFromTarget', { sessionId })
      return
    }
    opened.session = sessionId
    await call('Page.enable', {}, sessionId)
    const { cssLayoutViewport } = await call('Page.getLayoutMetrics', undefined, sessionId)
    if (!isCurrent()) return
    const { clientWidth: width, clientHeight: height } = cssLayoutViewport
    patch({ extensionPopup: { targetId: opened.targetId, name: opened.extension.name, width, height } })
  }

  async function stream(opened: Popup, session: string): Promise<void> {
    const isCurrent = () => popup === opened
    opened.isStreamed = true
    await call('Page.startScreencast', { ...picture, everyNthFrame: 1 }, session)
    if (!isCurrent() || opened.hasFrame) return
    // A popup that rests sends nothing by itself.
    const still = await call('Page.captureScreenshot', picture, session).catch(() => null)
    if (!still?.data || !isCurrent() || opened.hasFrame) return
    onFrame({ data: still.data, format: 'jpeg', kind: 'extension', isCurrent, acknowledge: () => undefined })
  }

  const reportFor = (opened: Popup) => (error: unknown) => {
    if (popup === opened) context.report(error)
  }

  return {
    get session() {
      return popup?.session ?? null
    },

    expect(extension, known) {
      expected = { extension, known, generation: page.generation }
      clearTimeout(timer)
      timer = setTimeout(() => (expected = null), patienceMs)
    },

    claim(target) {
      if (popup?.targetId === target.targetId) return true
      if (!expected || expected.generation !== page.generation || expected.known.has(target.targetId)) return false
      const { extension, generation } = expected
      const isPopup = target.type === 'page' || target.type === 'other'
      if (!isPopup || !isExtensionPageOf(target.url, extension.id)) return false
      drop()
      const opened: Popup = { targetId: target.targetId, extension, session: null, isStreamed: false, hasFrame: false }
      popup = opened
      attach(opened, generation).catch(reportFor(opened))
      return true
    },

    receive(event) {
      const opened = popup
      const session = opened?.session
      if (!opened || !session) return
      if (event.method === 'Page.javascriptDialogOpening') onDialog(event.params)
      else if (event.method === 'Page.javascriptDialogClosed') onDialog(null)
      else if (event.method === 'Page.screencastFrame') {
        const { data, metadata, sessionId } = event.params
        const { deviceWidth: width, deviceHeight: height } = metadata
        const shown = context.getSnapshot().extensionPopup
        opened.hasFrame = true
        if (shown && width > 0 && height > 0 && (shown.width !== width || shown.height !== height)) {
          patch({ extensionPopup: { ...shown, width, height } })
        }
        const isCurrent = () => popup === opened
        const acknowledge = () => {
          if (isCurrent()) call('Page.screencastFrameAck', { sessionId }, session).catch(reportFor(opened))
        }
        onFrame({ data, format: 'jpeg', kind: 'extension', isCurrent, acknowledge })
      }
    },

    stream(targetId) {
      const opened = popup
      if (opened?.targetId !== targetId || opened.session === null || opened.isStreamed) return
      stream(opened, opened.session).catch(reportFor(opened))
    },

    forget(targetId) {
      if (popup?.targetId !== targetId) return false
      drop()
      return true
    },

    close() {
      const dropped = drop()
      if (!dropped || context.isClosed()) return
      call('Target.closeTarget', { targetId: dropped.targetId }).catch(context.report)
    },
  }
}
