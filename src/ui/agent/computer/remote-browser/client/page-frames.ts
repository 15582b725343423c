import type { Protocol } from 'devtools-protocol'
import { createFrameOrder } from '#shared/page-stream/frame-order.ts'
import type { Size } from '#shared/page-stream/pointer.ts'
import { createStillFrames, stillFrameScale } from '#shared/page-stream/still-frames.ts'
import type { ClientContext } from './context.ts'
import type { RemoteFrame } from './snapshot.ts'

export interface PageFrames {
  readonly viewport: Size
  receive(frame: Protocol.Page.ScreencastFrameEvent, session: string): void
  resize(size: Size, pixelRatio: number): void
  refit(): void
  /** Finds out how far the page is zoomed. */
  measure(): Promise<void>
  activity(): void
  /** Brings a picture soon, also of a page that rests. */
  refresh(): void
  reset(): void
}

interface Still {
  readonly data: string
  readonly format: 'jpeg' | 'webp'
  readonly viewport: Size
}

const maxViewport = { width: 3840, height: 2160 }
const clamp = (value: number, limit: number) => Math.min(limit, Math.max(1, Math.round(value)))

/** Larger pictures take too long to pack without loss. */
const maxLosslessPixels = 1_900_000

const isNear = (a: Size, b: Size) => Math.abs(a.width - b.width) <= 1 && Math.abs(a.height - b.height) <= 1

export const metricsOf = ({ width, height }: Size) => ({ width, height, deviceScaleFactor: 1, mobile: false })

/** The pictures of the selected tab: a stream while it moves, and sharp stills while it rests. */
export function createPageFrames(context: ClientContext, onFrame: (frame: RemoteFrame) => void): PageFrames {
  const { call, page } = context
  const order = createFrameOrder()
  let viewport: Size = { width: 1000, height: 700 }
  let pixelRatio = 1
  /** Taking a scaled still makes the browser send frames of that size too. */
  let scaledStill: (Size & { session: string }) | null = null

  const stills = createStillFrames<Still>({
    async capture(isCurrent) {
      const { session } = page
      const isPossible = () => {
        const { status, dialog } = context.getSnapshot()
        return context.isActive() && page.session === session && status === 'ready' && dialog === null
      }
      if (session === null || !isPossible()) return null
      const { width, height } = viewport
      const scale = stillFrameScale(width, height, pixelRatio)
      const pixels = width * height * scale ** 2
      const options: Protocol.Page.CaptureScreenshotRequest =
        pixels <= maxLosslessPixels ? { format: 'webp', quality: 100 } : { format: 'jpeg', quality: 95 }
      if (scale !== 1) {
        const { cssVisualViewport } = await call('Page.getLayoutMetrics', undefined, session)
        if (!isCurrent() || !isPossible()) return null
        const { pageX, pageY, zoom = 1 } = cssVisualViewport
        options.clip = { x: pageX * zoom, y: pageY * zoom, width, height, scale }
        scaledStill = { session, width: width * scale, height: height * scale }
      }
      const { data } = await call('Page.captureScreenshot', options, session)
      return { data, format: options.format as Still['format'], viewport: { width, height } }
    },
    deliver: (still, isCurrent) => onFrame({ ...still, kind: 'page', isCurrent, acknowledge: () => undefined }),
  })

  function reset(): void {
    stills.reset()
    order.reset()
    if (scaledStill?.session !== page.session) scaledStill = null
  }

  function refit(): void {
    if (page.session === null) return
    call('Emulation.setDeviceMetricsOverride', metricsOf(viewport), page.session).catch(context.report)
  }

  return {
    get viewport() {
      return viewport
    },
    reset,
    refit,
    activity: stills.activity,
    refresh: stills.refresh,

    async measure() {
      const { session } = page
      if (session === null) return
      // A page that cannot say it is about to be replaced, and the next one is asked anew.
      const metrics = await call('Page.getLayoutMetrics', undefined, session).catch(() => null)
      if (metrics && page.session === session) page.zoom = metrics.cssVisualViewport.zoom ?? 1
    },

    receive({ data, metadata, sessionId: number }, session) {
      const isCurrent = () => page.session === session
      const acknowledge = () => {
        if (!isCurrent()) return
        call('Page.screencastFrameAck', { sessionId: number }, session).catch((error: unknown) => {
          if (isCurrent()) context.report(error)
        })
      }
      const size = { width: metadata.deviceWidth, height: metadata.deviceHeight }
      const isOfStill = scaledStill?.session === session && !isNear(size, viewport) && isNear(size, scaledStill)
      const isNeeded =
        !isOfStill && order.accept(metadata.monotonicTimestamp ?? metadata.timestamp) && stills.observe(data)
      if (!isNeeded) return acknowledge()
      const hasSize = size.width > 0 && size.height > 0
      onFrame({ data, format: 'jpeg', kind: 'page', viewport: hasSize ? size : viewport, isCurrent, acknowledge })
    },

    resize(size, ratio) {
      const next = { width: clamp(size.width, maxViewport.width), height: clamp(size.height, maxViewport.height) }
      const isSameRatio = ratio === pixelRatio
      pixelRatio = ratio
      if (next.width === viewport.width && next.height === viewport.height) {
        if (!isSameRatio) stills.refresh()
        return
      }
      viewport = next
      reset()
      refit()
    },
  }
}
