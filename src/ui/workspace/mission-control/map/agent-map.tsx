import { dequal } from 'dequal/lite'
import {
  type FocusEvent,
  type KeyboardEvent,
  memo,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { counted } from '#ui/base/common/counted.ts'
import type { AttentionItem } from '../attention.ts'
import { summaryRegion } from '../card/summary-region.ts'
import './agent-map.css'
import { followGestures, mapOverlay } from './gestures.ts'
import { findOnMap, type Hover, HoverCard, HoverMarks, renewHover } from './hover-card.tsx'
import { boxOf, clusterNear, createAgentMapLayout, type MapLayout, sectionLabels, shiftOf } from './layout.ts'
import { MapCard } from './map-card.tsx'
import { MapControls, MapKey } from './map-overlays.tsx'
import type { ThreadsByAgent } from './map-threads.ts'
import { createMapViewport, type MapViewport } from './viewport.ts'

export interface AgentMapProps {
  items: readonly AttentionItem[]
  threads: ThreadsByAgent
  onOpenAgent: (agentId: string) => void
  onOpenThread: (agentId: string, threadId: string) => void
}

/** Every agent with its threads, on a map that can be moved and enlarged. */
export function AgentMap({ items, threads, onOpenAgent, onOpenThread }: AgentMapProps) {
  const root = useRef<HTMLDivElement>(null)
  const world = useRef<HTMLDivElement>(null)
  const labels = useRef<HTMLDivElement>(null)
  const readout = useRef<HTMLOutputElement>(null)
  const [viewport] = useState(createMapViewport)
  const [hover] = useState(() => createSnapshotStore<Hover | null>(null))
  const [layoutAgentMap] = useState(createAgentMapLayout)
  const aspect = useSyncExternalStore(viewport.aspect.subscribe, viewport.aspect.getSnapshot)
  const layout = useMemo(() => layoutAgentMap(items, threads, aspect), [layoutAgentMap, items, threads, aspect])
  const { stats } = layout

  useLayoutEffect(() => {
    const elements = { root: root.current!, world: world.current!, labels: labels.current!, readout: readout.current! }
    const detach = viewport.attach(elements, () => hover.set(null))
    const stopGestures = followGestures(elements.root, viewport)
    return () => {
      detach()
      stopGestures()
    }
  }, [viewport, hover])
  const latest = useRef(layout)
  useEffect(() => {
    latest.current = layout
  })
  useLayoutEffect(() => {
    const before = hover.getSnapshot()
    const place = before && viewport.place(boxOf(before.cluster)).box
    const last = latest.current
    viewport.setMap(layout, layout.urgent, (middle) => shiftOf(clusterNear(last, middle), layout))
    const now = before && renewHover(layout, before)
    // What has moved is no longer under the pointer.
    hover.set(now && dequal(viewport.place(boxOf(now.cluster)).box, place) ? now : null)
  }, [viewport, hover, layout])

  const find = (target: EventTarget) =>
    findOnMap(latest.current, target as Element, root.current?.dataset.zoom === 'far')

  function onClick(event: MouseEvent): void {
    const target = event.target as Element
    // The first click may have zoomed in, and the second must not open what has come under the pointer.
    if (event.detail > 1 || target.closest(`${mapOverlay}, a`)) return
    // Whoever selects the text of a summary wants to copy it.
    if (target.closest(summaryRegion) && getSelection()?.isCollapsed === false) return
    const found = find(target)
    if (!found) return
    const { cluster, node } = found
    if (!node) viewport.showCard(boxOf(cluster))
    else if (node.threadId === undefined) onOpenAgent(node.agentId)
    else onOpenThread(node.agentId, node.threadId)
  }

  function showHover(event: PointerEvent | FocusEvent): void {
    if (root.current?.dataset.dragging !== undefined) return
    const found = find(event.target)
    const isFar = root.current?.dataset.zoom === 'far'
    hover.set(found && (found.node || isFar) ? found : null)
  }

  function onFocus(event: FocusEvent): void {
    const found = (event.target as Element).matches(':focus-visible') ? find(event.target) : null
    if (!found?.node) return
    const { cluster, node } = found
    viewport.reveal({ ...node, x: cluster.x + node.x, y: cluster.y + node.y })
    hover.set(found)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (event.metaKey || event.ctrlKey || event.altKey || (event.target as Element).closest(summaryRegion)) return
    const command = commandFor(event, viewport)
    if (event.key === 'Escape' && hover.getSnapshot()) hover.set(null)
    else if (command) command()
    else return
    event.preventDefault()
  }

  return (
    <div
      ref={root}
      role="group"
      aria-roledescription="map"
      aria-label={`Agent map: ${counted(stats.agents, 'agent')}, ${counted(stats.threads, 'thread')}, ${counted(stats.subagents, 'subagent')}. Scroll or plus and minus zoom, drag or arrow keys move, 0 fits.`}
      tabIndex={0}
      onClick={onClick}
      onPointerOver={showHover}
      onPointerLeave={() => hover.set(null)}
      onFocus={onFocus}
      onBlur={() => hover.set(null)}
      onKeyDown={onKeyDown}
      className="agent-map"
    >
      <div ref={world} className="agent-map-world">
        <Cards layout={layout} viewport={viewport} />
        <HoverMarks hover={hover} />
      </div>
      <div ref={labels} aria-hidden className="pointer-events-none absolute start-0 top-0">
        {layout.sections.map(({ bucket, y, agents }) => (
          <span key={bucket} data-y={y + 40} className="agent-map-section">
            {sectionLabels[bucket]} · {agents}
          </span>
        ))}
      </div>
      <MapKey layout={layout} />
      <MapControls root={root} readout={readout} viewport={viewport} />
      <HoverCard hover={hover} viewport={viewport} />
    </div>
  )
}

const panStep = 80
const zoomStep = 1.4

function commandFor(event: KeyboardEvent<HTMLElement>, viewport: MapViewport): (() => void) | undefined {
  const { key, target, currentTarget } = event
  if (key === '+' || key === '=') return () => viewport.zoomBy(zoomStep)
  if (key === '-' || key === '_') return () => viewport.zoomBy(1 / zoomStep)
  if (key === '0') return viewport.fit
  // On a card or a button they belong to the browser.
  if (target !== currentTarget) return undefined
  if (key === 'ArrowLeft') return () => viewport.panBy(panStep, 0)
  if (key === 'ArrowRight') return () => viewport.panBy(-panStep, 0)
  if (key === 'ArrowUp') return () => viewport.panBy(0, panStep)
  return key === 'ArrowDown' ? () => viewport.panBy(0, -panStep) : undefined
}

const Cards = memo(function Cards({ layout, viewport }: { layout: MapLayout; viewport: MapViewport }) {
  return layout.clusters.map(({ card, x, y }) => (
    <div
      key={card.agentId}
      data-card={card.agentId}
      data-bucket={card.bucket}
      data-loading={card.loading || undefined}
      className="agent-map-card"
      style={{ left: x, top: y, width: card.w, height: card.h }}
    >
      <MapCard card={card} x={x} y={y} viewport={viewport} />
    </div>
  ))
})
