import type { AttentionBucket, AttentionItem } from '../attention.ts'
import type { ThreadsEntry, ThreadState } from './map-threads.ts'
import { buildThreadTree, flattenThreads, type ThreadNode, type ThreadRow } from './thread-tree.ts'

/** The measures of a card, in the map's own pixels. */
export const measures = {
  padding: 14,
  header: 166,
  avatar: 28,
  rowPitch: 150,
  pillHeight: 142,
  pillWidth: 300,
  indent: 28,
  dotRadius: 3.5,
  dotPitch: 10,
  maxDots: 12,
  maxRows: 8,
  emptyWidth: 340,
} as const

const { padding, header, rowPitch, pillHeight, pillWidth, indent, dotRadius, dotPitch, maxDots, maxRows } = measures

export interface Box {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

/** Something on the map that can be opened. Its place is measured from the corner of its card. */
export interface MapNode extends Box {
  readonly key: string
  readonly agentId: string
  readonly threadId?: string
  readonly kind: 'agent' | 'thread' | 'subagent'
  readonly title: string
  readonly state?: ThreadState
  readonly updatedAt?: string | null
  readonly attention?: string
  readonly where?: string
  readonly descendants: number
  readonly parentKey?: string
  readonly parentTitle?: string
}

export interface MapEdge {
  readonly from: string
  readonly to: string
  readonly path: string
  /** The upper thread waits for the lower one. */
  readonly isAwaited: boolean
}

export interface MapNote {
  readonly key: string
  readonly x: number
  readonly y: number
  readonly text: string
}

export interface MapCounts {
  readonly threads: number
  readonly subagents: number
  readonly working: number
  readonly waiting: number
  readonly needs: number
}

export interface CardLayout extends MapCounts {
  readonly agentId: string
  readonly name: string
  readonly bucket: AttentionBucket
  readonly reasons: readonly string[]
  readonly w: number
  readonly h: number
  readonly loading: boolean
  readonly failed: boolean
  readonly more: boolean
  readonly nodes: readonly MapNode[]
  readonly edges: readonly MapEdge[]
  readonly notes: readonly MapNote[]
}

function dotStripWidth(count: number): number {
  return count === 0 ? 0 : 8 + Math.min(count, maxDots) * dotPitch + (count > maxDots ? 26 : 0)
}

function edgePath(from: Box, to: Box): string {
  const [x1, y1] = [from.x + 11, from.y + from.h / 2 + 4]
  const [x2, y2] = [to.x - 3, to.y + to.h / 2]
  return `M${x1} ${y1}V${y2 - 6}Q${x1} ${y2} ${x1 + 6} ${y2}H${x2}`
}

const keyOf = (agentId: string, threadId: string) => `${agentId}/${threadId}`

export function layoutCard(item: AttentionItem, entry: ThreadsEntry | undefined): CardLayout {
  const { agentId, name, bucket, reasons } = item
  const threads = entry?.threads ?? []
  const { rows, dots: rootDots } = flattenThreads(buildThreadTree(threads))
  const shown = rows.slice(0, maxRows)
  const hidden = rows.length - shown.length
  const more = entry?.more ?? false
  const hasNote = hidden > 0 || more

  const widths = shown.map(({ depth, dots }) => depth * indent + pillWidth + dotStripWidth(dots.length))
  if (rootDots.length > 0) widths.push(140 + dotStripWidth(rootDots.length))
  const w = widths.length === 0 ? measures.emptyWidth : Math.max(240, Math.max(...widths) + 2 * padding)
  const h = header + shown.length * rowPitch + (hasNote ? rowPitch : 0) + (shown.length > 0 ? padding : 0)

  const agent: MapNode = { key: agentId, agentId, kind: 'agent', title: name, descendants: 0, x: 0, y: 0, w, h: header }
  const nodes: MapNode[] = [agent]
  const edges: MapEdge[] = []
  const notes: MapNote[] = []

  const nodeOf = ({ thread, descendants }: ThreadNode, parent: MapNode, box: Box): MapNode => ({
    ...box,
    key: keyOf(agentId, thread.id),
    agentId,
    threadId: thread.id,
    kind: thread.kind === 'subagent' ? 'subagent' : 'thread',
    title: thread.title,
    state: thread.state,
    updatedAt: thread.updatedAt,
    ...(thread.attention && { attention: thread.attention }),
    ...(thread.where && { where: thread.where }),
    descendants,
    parentKey: parent.key,
    parentTitle: parent.title,
  })

  /** A line of small dots; those that don't fit are only counted. */
  function addDots(dots: readonly ThreadNode[], parent: MapNode, x: number, middle: number): void {
    const size = 2 * dotRadius
    for (const [index, dot] of dots.slice(0, maxDots).entries())
      nodes.push(nodeOf(dot, parent, { x: x + index * dotPitch, y: middle - dotRadius, w: size, h: size }))
    if (dots.length > maxDots)
      notes.push({
        key: `${parent.key}+`,
        x: x + maxDots * dotPitch + 2,
        y: middle + 4,
        text: `+${dots.length - maxDots}`,
      })
  }

  // In the line below the summary.
  if (rootDots.length > 0) addDots(rootDots, agent, w - padding - dotStripWidth(rootDots.length) + 8, header - 8)
  const placed = new Map<ThreadRow, MapNode>()
  for (const [index, row] of shown.entries()) {
    const parent = (row.parent && placed.get(row.parent)) ?? agent
    const box = { x: padding + row.depth * indent, y: header + index * rowPitch, w: pillWidth, h: pillHeight }
    const node = nodeOf(row.node, parent, box)
    placed.set(row, node)
    nodes.push(node)
    if (parent !== agent) {
      const isAwaited = parent.state === 'waiting' && node.state !== 'done'
      edges.push({ from: parent.key, to: node.key, path: edgePath(parent, node), isAwaited })
    }
    addDots(row.dots, node, box.x + box.w + 8, box.y + box.h / 2)
  }
  if (hasNote) {
    const text = more ? 'More threads not shown' : hidden === 1 ? '1 more thread' : `${hidden} more threads`
    notes.push({ key: `${agentId}/more`, x: padding + 11, y: header + shown.length * rowPitch + 20, text })
  }

  const count = (isCounted: (state: ThreadState) => boolean) => threads.filter(({ state }) => isCounted(state)).length
  const subagents = threads.filter(({ kind }) => kind === 'subagent').length
  return {
    agentId,
    name,
    bucket,
    reasons,
    w,
    h,
    loading: entry?.status === 'loading',
    failed: entry?.status === 'failed',
    more,
    nodes,
    edges,
    notes,
    threads: threads.length - subagents,
    subagents,
    working: count((state) => state === 'working'),
    waiting: count((state) => state === 'waiting' || state === 'queued'),
    needs: count((state) => state === 'needs' || state === 'failed'),
  }
}
