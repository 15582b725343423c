import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import { counted } from '#ui/base/common/counted.ts'
import type { CardLayout, MapNode } from './card-layout.ts'
import { boxOf, type MapCluster, type MapLayout } from './layout.ts'
import { stateLabels } from './map-threads.ts'
import { hoverPlace } from './view-transform.ts'
import type { MapViewport } from './viewport.ts'
import { statusLine } from './wording.ts'

/** What the pointer or the keyboard is on. Without a node, it is the card as a whole. */
export interface Hover {
  readonly cluster: MapCluster
  readonly node: MapNode | null
}

export function findOnMap({ clusters }: MapLayout, target: Element, isFar: boolean): Hover | null {
  const agentId = target.closest<HTMLElement>('[data-card]')?.dataset.card
  const cluster = clusters.find(({ card }) => card.agentId === agentId)
  if (!cluster) return null
  const place = target.closest<HTMLElement>('[data-node], [data-of]')?.dataset
  const key = place?.node ?? place?.of
  // From far away a thread is too small to be meant.
  const node =
    isFar && !target.matches(':focus-visible') ? undefined : cluster.card.nodes.find((one) => one.key === key)
  return { cluster, node: node ?? null }
}

/** The same place as it is now, if it is still there. */
export function renewHover({ clusters }: MapLayout, { cluster, node }: Hover): Hover | null {
  const current = clusters.find(({ card }) => card.agentId === cluster.card.agentId)
  const currentNode = current?.card.nodes.find(({ key }) => key === node?.key) ?? null
  return current && (currentNode || !node) ? { cluster: current, node: currentNode } : null
}

/** The node with everything above and below it. */
function chainOf({ nodes }: CardLayout, node: MapNode): ReadonlySet<string> {
  const byKey = new Map(nodes.map((one) => [one.key, one]))
  const leadsTo = (from: MapNode | undefined, key: string): boolean =>
    from !== undefined && (from.key === key || leadsTo(from.parentKey ? byKey.get(from.parentKey) : undefined, key))
  return new Set(nodes.filter((one) => leadsTo(one, node.key) || leadsTo(node, one.key)).map(({ key }) => key))
}

/** Lies on the map and moves with it. */
export function HoverMarks({ hover }: { hover: ReadableStore<Hover | null> }) {
  const shown = useSyncExternalStore(hover.subscribe, hover.getSnapshot)
  if (!shown?.node) return null
  const { cluster, node } = shown
  const { card, x, y } = cluster
  const chain = chainOf(card, node)
  const height = node.kind === 'agent' ? card.h : node.h
  return (
    <div aria-hidden className="agent-map-marks" style={{ transform: `translate(${x}px, ${y}px)` }}>
      <svg width={card.w} height={card.h} className="agent-map-edges">
        {card.edges
          .filter(({ from, to }) => chain.has(from) && chain.has(to))
          .map(({ to, path }) => (
            <path key={to} d={path} data-strong />
          ))}
      </svg>
      <span
        data-kind={node.kind}
        className="agent-map-outline"
        style={{ left: node.x - 3, top: node.y - 3, width: node.w + 6, height: height + 6 }}
      />
    </div>
  )
}

const kindLabels = { agent: 'Agent', thread: 'Thread', subagent: 'Subagent' } as const

function detailsOf({ cluster, node }: Hover): string {
  if (!node || node.kind === 'agent') return statusLine(cluster.card)
  const isBelowThread = node.parentKey !== undefined && node.parentKey !== node.agentId
  return [
    isBelowThread && `For ${node.parentTitle}`,
    node.where,
    node.descendants > 0 && `${counted(node.descendants, 'thread')} under it`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Says in words what the drawing only hints at. */
export function HoverCard({ hover, viewport }: { hover: ReadableStore<Hover | null>; viewport: MapViewport }) {
  const shown = useSyncExternalStore(hover.subscribe, hover.getSnapshot)
  if (!shown) return null
  const { cluster, node } = shown
  const agent = cluster.card.nodes[0]!
  const { kind, title, state, attention } = node ?? agent
  const whole = boxOf(cluster)
  const target = node && kind !== 'agent' ? { ...node, x: whole.x + node.x, y: whole.y + node.y } : whole
  const { box, screen } = viewport.place(target)
  const { x, y } = hoverPlace(box, screen)
  const details = detailsOf(shown)
  return (
    <div
      aria-hidden
      className="agent-map-hover"
      style={{ left: x, top: Math.max(8, Math.min(y, screen.height - 150)) }}
    >
      <p className="flex items-center gap-1.5 text-ui-sm text-fg-muted">
        <span data-state={state} className="agent-map-state" />
        {kindLabels[kind]}
        {state && ` · ${stateLabels[state]}`}
      </p>
      <p dir="auto" className="line-clamp-2 font-medium wrap-anywhere">
        {title}
      </p>
      {attention && (
        <p dir="auto" className="line-clamp-3 text-ui-compact wrap-anywhere">
          {attention}
        </p>
      )}
      {details && <p className="text-ui-sm wrap-anywhere text-fg-muted">{details}</p>}
      <p className="text-ui-sm text-fg-subtle">{node ? 'Click to open' : 'Click to zoom in'}</p>
    </div>
  )
}
