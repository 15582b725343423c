import { counted, formatCount } from '#ui/base/common/counted.ts'
import type { CardLayout, MapNode } from './card-layout.ts'
import { type MapStats, sectionLabels } from './layout.ts'
import { stateLabels } from './map-threads.ts'

/** The line below an agent's name. */
export function statusLine(card: CardLayout): string {
  const { needs, working, waiting, threads, subagents, loading, failed, reasons } = card
  const parts = [
    needs > 0 && counted(needs, 'needs you', 'need you'),
    working > 0 && `${formatCount(working)} working`,
    waiting > 0 && `${formatCount(waiting)} waiting`,
  ].filter(Boolean)
  if (parts.length > 0) return parts.join(' · ')
  if (loading) return 'Reading threads…'
  if (failed) return 'Can’t read its threads'
  const all = threads + subagents
  return all > 0 ? counted(all, 'thread') : (reasons[0] ?? 'Nothing running')
}

export function nodeLabel(node: MapNode, card: CardLayout): string {
  if (node.kind !== 'agent') return `${node.title}, ${node.kind}, ${stateLabels[node.state ?? 'done'].toLowerCase()}`
  const threads = counted(card.threads, 'thread')
  const subagents = card.subagents > 0 ? `, ${counted(card.subagents, 'subagent')}` : ''
  return `${card.name} ${statusLine(card)}, ${sectionLabels[card.bucket]}, ${threads}${subagents}`
}

/** "12+ threads" while some were not read. */
export function statsLine({ agents, threads, subagents, partial }: MapStats): string {
  const some = (count: number, one: string) => (partial ? `${formatCount(count)}+ ${one}s` : counted(count, one))
  return [counted(agents, 'agent'), some(threads, 'thread'), some(subagents, 'subagent')].join(' · ')
}

/** Letters of about this width fit into so many pixels. */
export function cutToWidth(text: string, width: number, letterWidth: number): string {
  const limit = Math.max(4, Math.floor(width / letterWidth))
  return text.length > limit ? `${text.slice(0, limit - 1).trimEnd()}…` : text
}
