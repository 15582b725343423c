import { createFrameOrder } from '#shared/page-stream/frame-order.ts'
import type { Size } from '#shared/page-stream/pointer.ts'
import type { PageKind, RemoteFrame } from './client/snapshot.ts'

export interface FramePainter {
  paint(frame: RemoteFrame): Promise<void>
  /** Where pictures of this kind are drawn; null while there is no such place. */
  setCanvas(kind: PageKind, canvas: HTMLCanvasElement | null): void
  /** The size of the page whose picture stands, in its own pixels. */
  viewportOf(kind: PageKind): Size | null
}

export function createFramePainter(): FramePainter {
  const places = {
    page: { canvas: null as HTMLCanvasElement | null, viewport: null as Size | null, order: createFrameOrder() },
    extension: { canvas: null as HTMLCanvasElement | null, viewport: null as Size | null, order: createFrameOrder() },
  }
  let frames = 0

  async function draw(frame: RemoteFrame): Promise<void> {
    const number = ++frames
    const picture = new Blob([Uint8Array.fromBase64(frame.data)], { type: `image/${frame.format}` })
    const image = await createImageBitmap(picture)
    const place = places[frame.kind]
    const { canvas } = place
    // A picture that took longer to read than the next one comes too late.
    if (canvas && frame.isCurrent() && place.order.accept(number)) {
      const { width, height } = image
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
      canvas.getContext('2d', { alpha: false })?.drawImage(image, 0, 0)
      place.viewport = frame.viewport ?? { width, height }
    }
    image.close()
  }

  return {
    async paint(frame) {
      try {
        await draw(frame)
      } catch {
        // One broken picture is followed by the next.
      } finally {
        frame.acknowledge()
      }
    },
    setCanvas(kind, canvas) {
      places[kind].canvas = canvas
      places[kind].viewport = null
    },
    viewportOf: (kind) => places[kind].viewport,
  }
}
