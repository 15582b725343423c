import { type RefObject, useEffect, useRef } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { PageKind, RemoteBrowserClient } from './client/snapshot.ts'
import type { FramePainter } from './frame-painter.ts'
import { listenToSurface } from './surface-input.ts'

const labels = {
  page: { canvas: 'Remote page', field: 'Remote page keyboard input. Ctrl+L leaves the page.' },
  extension: { canvas: 'Remote extension page', field: 'Remote extension keyboard input. Ctrl+W closes it.' },
}

export interface RemotePageSurfaceProps {
  client: RemoteBrowserClient
  painter: FramePainter
  kind: PageKind
  field: RefObject<HTMLTextAreaElement | null>
  /** Something else lies over the page. */
  covered?: boolean
  onCanvas?: () => void
}

/** The picture of a remote page. It takes the mouse and the keyboard. */
export function RemotePageSurface({ client, painter, kind, field, covered = false, onCanvas }: RemotePageSurfaceProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const place = canvas.current
    if (!place || !field.current) return
    painter.setCanvas(kind, place)
    onCanvas?.()
    const stop = listenToSurface({
      ...{ client, kind, canvas: place, field: field.current },
      viewportOf: painter.viewportOf,
    })
    return () => {
      stop()
      painter.setCanvas(kind, null)
    }
  }, [client, painter, kind, field, onCanvas])

  useEffect(() => {
    // What an extension opens has the size that it wants.
    const box = canvas.current?.parentElement
    if (!box || kind !== 'page') return
    const sizes = new ResizeObserver(() => {
      const { clientWidth: width, clientHeight: height } = box
      if (width > 0 && height > 0) client.resize({ width, height }, devicePixelRatio)
    })
    // Its pixels change with the zoom too, when its size does not.
    sizes.observe(box, { box: 'device-pixel-content-box' })
    return () => sizes.disconnect()
  }, [client, kind])

  return (
    <div inert={covered} className={mergeClassNames('absolute inset-0 overflow-hidden', covered && 'invisible')}>
      <canvas ref={canvas} role="img" aria-label={labels[kind].canvas} className="block size-full touch-none" />
      <textarea
        ref={field}
        aria-label={labels[kind].field}
        autoCapitalize="off"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        className="absolute start-0 top-0 size-px resize-none border-0 p-0 opacity-0 outline-none"
      />
    </div>
  )
}
