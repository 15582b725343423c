import { summaryRegion } from '../card/summary-region.ts'
import type { MapViewport } from './viewport.ts'

/** Marks what lies over the map and has nothing to do with its movements. */
export const mapOverlay = '[data-map-overlay]'

const dragFrom = 4

function scrollsByItself(target: Element): boolean {
  const region = target.closest(summaryRegion)?.querySelector('[data-slot="scroll-area-viewport"]')
  return region !== null && region !== undefined && region.scrollHeight > region.clientHeight + 1
}

/** Moves the map with the wheel and by dragging. Returns what ends it. */
export function followGestures(root: HTMLElement, viewport: MapViewport): () => void {
  const end = new AbortController()
  const { signal } = end
  let last: { x: number; y: number } | null = null
  let isDragging = false

  const pointOf = (event: MouseEvent) => {
    const { left, top } = root.getBoundingClientRect()
    return { x: event.clientX - left, y: event.clientY - top }
  }

  root.addEventListener(
    'wheel',
    (event) => {
      if (scrollsByItself(event.target as Element)) return
      event.preventDefault()
      const lines = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 16 : 1
      const delta = event.deltaY * lines * (event.ctrlKey ? 3 : 1)
      viewport.zoomBy(Math.exp(-delta * 0.003), pointOf(event))
    },
    { signal, passive: false },
  )
  root.addEventListener(
    'pointerdown',
    (event) => {
      isDragging = false
      const isElsewhere = (event.target as Element).closest(`${mapOverlay}, ${summaryRegion}`) !== null
      last = event.button === 0 && !isElsewhere ? pointOf(event) : null
    },
    { signal },
  )
  root.addEventListener(
    'pointermove',
    (event) => {
      if (!last) return
      // Released where nobody told.
      if (event.buttons === 0) return void (last = null)
      const point = pointOf(event)
      const [x, y] = [point.x - last.x, point.y - last.y]
      if (!isDragging && Math.hypot(x, y) < dragFrom) return
      if (!isDragging) root.setPointerCapture(event.pointerId)
      isDragging = true
      root.dataset.dragging = ''
      last = point
      viewport.panBy(x, y)
    },
    { signal },
  )
  const release = () => {
    last = null
    delete root.dataset.dragging
  }
  root.addEventListener('pointerup', release, { signal })
  root.addEventListener('pointercancel', release, { signal })
  root.addEventListener(
    'click',
    (event) => {
      if (!isDragging) return
      // The end of a drag is no click.
      isDragging = false
      event.preventDefault()
      event.stopPropagation()
    },
    { signal, capture: true },
  )
  return () => end.abort()
}
