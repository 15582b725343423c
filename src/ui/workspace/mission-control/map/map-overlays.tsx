import { type RefObject, useEffect, useState } from 'react'
import { counted } from '#ui/base/common/counted.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { MapLayout } from './layout.ts'
import type { MapViewport } from './viewport.ts'
import { statsLine } from './wording.ts'

/** How much there is, and what the colours mean. */
export function MapKey({ layout: { stats, clusters } }: { layout: MapLayout }) {
  const loading = clusters.filter(({ card }) => card.loading).length
  return (
    <div
      data-map-overlay
      className="pointer-events-none absolute start-3 top-0 flex flex-col gap-1 rounded-lg bg-bg/85 px-2 py-1 text-ui-sm text-fg-muted"
    >
      <p className="m-0 flex gap-4">
        {statsLine(stats)}
        <span role="status">{loading > 0 && `Reading ${counted(loading, 'agent')}…`}</span>
      </p>
      <ul aria-label="Key" className="m-0 flex list-none flex-wrap gap-x-4 p-0">
        <li className="flex items-center gap-1.5">
          <span data-state="needs" className="agent-map-state" /> {counted(stats.needs, 'needs you', 'need you')}
        </li>
        <li className="flex items-center gap-1.5">
          <span data-state="working" className="agent-map-state" /> {stats.working} working
        </li>
        <li className="flex items-center gap-1.5">
          <span className="w-4 border-t border-dashed border-tone-warning" /> {stats.waiting} waiting on other work
        </li>
      </ul>
    </div>
  )
}

const zoomStep = 1.4

export interface MapControlsProps {
  root: RefObject<HTMLElement | null>
  /** The viewport writes the zoom there. */
  readout: RefObject<HTMLOutputElement | null>
  viewport: MapViewport
}

export function MapControls({ root, readout, viewport }: MapControlsProps) {
  const [isFull, setIsFull] = useState(false)
  useEffect(() => {
    const end = new AbortController()
    const follow = () => setIsFull(document.fullscreenElement !== null && document.fullscreenElement === root.current)
    document.addEventListener('fullscreenchange', follow, { signal: end.signal })
    return () => end.abort()
  }, [root])
  const toggleFull = () => {
    const change = isFull ? document.exitFullscreen() : root.current?.requestFullscreen()
    change?.catch(() => undefined)
  }
  return (
    <div
      data-map-overlay
      className="absolute end-4 bottom-4 flex items-center gap-0.5 rounded-lg border border-line bg-bg p-1 shadow-lift-sm"
    >
      <IconButton
        icon={iconRegistry.Minus}
        label="Zoom out"
        size="compact"
        onClick={() => viewport.zoomBy(1 / zoomStep)}
      />
      <output ref={readout} className="w-11 text-center text-ui-sm text-fg-muted tabular-nums" />
      <IconButton icon={iconRegistry.Plus} label="Zoom in" size="compact" onClick={() => viewport.zoomBy(zoomStep)} />
      <IconButton icon={iconRegistry.Maximize2} label="Fit" size="compact" onClick={viewport.fit} />
      <IconButton
        icon={isFull ? iconRegistry.MinimizeScreen : iconRegistry.FullScreen}
        label={isFull ? 'Exit full screen' : 'Full screen'}
        size="compact"
        onClick={toggleFull}
      />
    </div>
  )
}
