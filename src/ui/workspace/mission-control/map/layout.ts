import { attentionBuckets, type AttentionBucket, type AttentionItem } from '../attention.ts'
import { type Box, type CardLayout, layoutCard, type MapCounts } from './card-layout.ts'
import type { Point, Size } from './view-transform.ts'
import type { ThreadsByAgent, ThreadsEntry } from './map-threads.ts'

const cardGap = 28
const sectionHeader = 40
const sectionGap = 120
const leastWidth = 720
const widthFactors = [0.7, 0.85, 1, 1.15, 1.3, 1.5, 1.75, 2]

export const sectionLabels: Readonly<Record<AttentionBucket, string>> = {
  needs_you: 'Needs you',
  working: 'Working',
  done: 'Done today',
  quiet: 'Quiet',
}

export interface MapSection {
  readonly bucket: AttentionBucket
  readonly y: number
  readonly agents: number
}

export interface MapCluster {
  readonly card: CardLayout
  readonly x: number
  readonly y: number
}

export interface MapStats extends MapCounts {
  readonly agents: number
  /** Some threads are not counted, because they were not read. */
  readonly partial: boolean
}

export interface MapLayout {
  readonly width: number
  readonly height: number
  /** What the person should see first: the agents that need somebody, and those that work. Null without any. */
  readonly urgent: Size | null
  readonly sections: readonly MapSection[]
  readonly clusters: readonly MapCluster[]
  readonly stats: MapStats
}

export const boxOf = ({ card: { w, h }, x, y }: MapCluster): Box => ({ x, y, w, h })

/** The card at this point of the map, or the next one to it. */
export function clusterNear({ clusters }: MapLayout, { x, y }: Point): MapCluster | undefined {
  const beyond = (at: number, start: number, length: number) => Math.max(start - at, 0, at - start - length)
  const distances = clusters.map(({ card, ...corner }) =>
    Math.hypot(beyond(x, corner.x, card.w), beyond(y, corner.y, card.h)),
  )
  return clusters[distances.indexOf(Math.min(...distances))]
}

/** How far the card has moved since. */
export function shiftOf(before: MapCluster | undefined, { clusters }: MapLayout): Point {
  const now = clusters.find(({ card }) => card.agentId === before?.card.agentId)
  return before && now ? { x: now.x - before.x, y: now.y - before.y } : { x: 0, y: 0 }
}

type Packing = Omit<MapLayout, 'stats' | 'urgent'>

/** Section below section, in each of them line below line. */
function pack(cards: readonly CardLayout[], limit: number): Packing {
  const sections: MapSection[] = []
  const clusters: MapCluster[] = []
  let [width, height, top] = [0, 0, 0]
  for (const bucket of attentionBuckets) {
    const members = cards.filter((card) => card.bucket === bucket)
    if (members.length === 0) continue
    sections.push({ bucket, y: top, agents: members.length })
    let [x, y, lineHeight] = [0, top + sectionHeader, 0]
    for (const card of members) {
      if (x > 0 && x + card.w > limit) {
        y += lineHeight + cardGap
        x = lineHeight = 0
      }
      clusters.push({ card, x, y })
      x += card.w + cardGap
      lineHeight = Math.max(lineHeight, card.h)
      width = Math.max(width, x - cardGap)
    }
    height = y + lineHeight
    top = height + sectionGap
  }
  return { width, height, sections, clusters }
}

function packToFit(cards: readonly CardLayout[], aspect: number): Packing {
  const widest = Math.max(0, ...cards.map(({ w }) => w))
  const area = cards.reduce((sum, { w, h }) => sum + (w + cardGap) * (h + cardGap), 0)
  const base = Math.sqrt(area * aspect)
  let best: Packing | null = null
  let bestFit = 0
  for (const factor of widthFactors) {
    const packing = pack(cards, Math.max(widest, leastWidth, base * factor))
    const fit = Math.min(aspect / packing.width, 1 / packing.height)
    if (!best || fit > bestFit) [best, bestFit] = [packing, fit]
  }
  return best!
}

const isUrgent = ({ card: { bucket } }: MapCluster) => bucket === 'needs_you' || bucket === 'working'

/** These sections are the first ones, so they begin where the map does. */
function urgentPart({ clusters }: Packing): Size | null {
  const boxes = clusters.filter(isUrgent).map(boxOf)
  if (boxes.length === 0) return null
  return { width: Math.max(...boxes.map(({ x, w }) => x + w)), height: Math.max(...boxes.map(({ y, h }) => y + h)) }
}

function addUp(cards: readonly CardLayout[]): MapStats {
  const sum = (name: keyof MapCounts) => cards.reduce((total, card) => total + card[name], 0)
  return {
    agents: cards.length,
    partial: cards.some(({ more }) => more),
    threads: sum('threads'),
    subagents: sum('subagents'),
    working: sum('working'),
    waiting: sum('waiting'),
    needs: sum('needs'),
  }
}

/** Cards that nothing changed stay the same objects, so that only the others are drawn again. */
export function createAgentMapLayout() {
  const known = new Map<string, { item: AttentionItem; entry: ThreadsEntry | undefined; card: CardLayout }>()
  return function layoutAgentMap(items: readonly AttentionItem[], threads: ThreadsByAgent, aspect: number): MapLayout {
    const cards = items.map((item) => {
      const entry = threads[item.agentId]
      const earlier = known.get(item.agentId)
      const isSame =
        earlier?.entry === entry &&
        earlier?.item.bucket === item.bucket &&
        earlier.item.name === item.name &&
        earlier.item.at === item.at &&
        earlier.item.reasons[0] === item.reasons[0]
      if (isSame) return earlier.card
      const card = layoutCard(item, entry)
      known.set(item.agentId, { item, entry, card })
      return card
    })
    const packing = packToFit(cards, aspect)
    return { ...packing, urgent: urgentPart(packing), stats: addUp(cards) }
  }
}
