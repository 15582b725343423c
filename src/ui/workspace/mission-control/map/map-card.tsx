import { memo, useCallback, useSyncExternalStore } from 'react'
import { MissionCardSummary } from '../card/card-summary.tsx'
import { MissionAvatar } from '../mission-avatar.tsx'
import { useMission } from '../mission-context.ts'
import { useAttention } from '../use-attention.ts'
import { type CardLayout, type MapNode, measures } from './card-layout.ts'
import { onScreen, zoomLevelOf } from './view-transform.ts'
import type { MapViewport } from './viewport.ts'
import { cutToWidth, nodeLabel, statusLine } from './wording.ts'

export interface MapCardProps {
  card: CardLayout
  x: number
  y: number
  viewport: MapViewport
}

/** An agent and its threads. What the threads are about is drawn only where it can be read. */
export function MapCard({ card, x, y, viewport }: MapCardProps) {
  const { w, h } = card
  const isReadable = useSyncExternalStore(
    viewport.resting.subscribe,
    useCallback(() => {
      const { view, screen } = viewport.resting.getSnapshot()
      if (zoomLevelOf(view) !== 'near') return false
      const box = onScreen({ x, y, w, h }, view)
      return box.x < screen.width && box.y < screen.height && box.x + box.w > 0 && box.y + box.h > 0
    }, [viewport, x, y, w, h]),
  )
  return (
    <>
      <CardDrawing card={card} />
      {isReadable && <Summaries card={card} />}
    </>
  )
}

const CardDrawing = memo(function CardDrawing({ card }: { card: CardLayout }) {
  const { agentId, name, w, h, nodes, edges, notes } = card
  return (
    <>
      {edges.length > 0 && (
        <svg width={w} height={h} className="agent-map-edges">
          {edges.map(({ to, path, isAwaited }) => (
            <path key={to} d={path} data-awaited={isAwaited || undefined} />
          ))}
        </svg>
      )}
      {nodes.map((node) => (
        <button
          key={node.key}
          type="button"
          data-node={node.key}
          data-kind={node.kind}
          data-state={node.state}
          aria-label={nodeLabel(node, card)}
          tabIndex={node.kind === 'subagent' ? -1 : 0}
          className="agent-map-node"
          style={{ left: node.x, top: node.y, width: node.w, height: node.h }}
        >
          {node.kind === 'thread' && cutToWidth(node.title, 26, 1)}
        </button>
      ))}
      <div aria-hidden className="agent-map-head">
        <MissionAvatar agentId={agentId} className="size-7" />
        <span dir="auto" className="agent-map-name">
          {cutToWidth(name, w - 90, 7.5)}
        </span>
        <span className="agent-map-status">{cutToWidth(statusLine(card), w - 90, 5.6)}</span>
      </div>
      <span aria-hidden dir="auto" className="agent-map-far-name">
        {cutToWidth(name, w - 16, 17)}
      </span>
      {notes.map(({ key, x, y, text }) => (
        <span key={key} className="agent-map-note" style={{ left: x, top: y }}>
          {text}
        </span>
      ))}
    </>
  )
})

const nothingYet = 'Open the thread to review its activity.'

function Summaries({ card }: { card: CardLayout }) {
  const { agentId, name } = card
  const { triage } = useMission()
  const item = useAttention(triage, (snapshot) => snapshot?.digest.items.find((one) => one.agentId === agentId))
  const fallbackOf = ({ kind, attention, title }: MapNode) =>
    kind === 'agent' ? (item?.snippet ?? nothingYet) : (attention ?? title)
  return card.nodes
    .filter(({ kind }) => kind !== 'subagent')
    .map((node) => {
      const { key, threadId, kind, updatedAt, x, y, w, h } = node
      const top = kind === 'agent' ? 52 : 30
      return (
        <div
          key={`${key}/${threadId === undefined ? item?.at : updatedAt}`}
          data-of={key}
          className="agent-map-summary"
          style={{
            left: x + 12,
            top: y + top,
            width: w - 24,
            height: h - top - (kind === 'agent' ? measures.padding : 8),
          }}
        >
          <MissionCardSummary
            agentId={agentId}
            threadId={threadId}
            label={`${threadId === undefined ? name : node.title} summary`}
            fallback={fallbackOf(node)}
            className="h-full"
          />
        </div>
      )
    })
}
