import type { RadarEvent, RadarLane } from './lanes.ts'

/** Where the keyboard stands on the radar. Event -1 is the head of the lane. */
export interface RadarPlace {
  readonly lane: number
  readonly event: number
}

export const radarKey = (agentId: string, event?: RadarEvent): string => `${agentId}:${event ? event.id : 'name'}`

/** What a lane is about: the mark that the person is needed, else the newest event. */
export function defaultEvent({ events }: RadarLane): number {
  const mark = events.findLastIndex(({ kind }) => kind === 'attention' || kind === 'failure')
  return mark < 0 ? events.length - 1 : mark
}

export function keyAt(lanes: readonly RadarLane[], { lane, event }: RadarPlace): string | null {
  const found = lanes[lane]
  return found ? radarKey(found.agentId, found.events[event]) : null
}

/** The one element of the radar that Tab leads to. */
export function tabStopOf(
  lanes: readonly RadarLane[],
  focused: string | null,
  currentId: string | null,
): string | null {
  const isThere = lanes.some(
    ({ agentId, events }) =>
      focused === radarKey(agentId) || events.some((event) => focused === radarKey(agentId, event)),
  )
  if (isThere) return focused
  const current = Math.max(
    0,
    lanes.findIndex(({ agentId }) => agentId === currentId),
  )
  const lane = lanes[current]
  return lane ? keyAt(lanes, { lane: current, event: defaultEvent(lane) }) : null
}

/** Null: there is nothing in that direction. Undefined: the key is not for the radar. */
export function placeAfterKey(
  lanes: readonly RadarLane[],
  { lane, event }: RadarPlace,
  key: string,
): RadarPlace | null | undefined {
  const events = lanes[lane]?.events ?? []
  const inLane = (next: number) => (next >= -1 && next < events.length ? { lane, event: next } : null)
  const inOtherLane = (next: number) => {
    const other = lanes[next]
    return other ? { lane: next, event: defaultEvent(other) } : null
  }
  switch (key) {
    case 'ArrowRight':
      return inLane(event + 1)
    case 'ArrowLeft':
      return inLane(event - 1)
    case 'Home':
      return inLane(-1)
    case 'End':
      return inLane(events.length - 1)
    case 'ArrowDown':
      return inOtherLane(lane + 1)
    case 'ArrowUp':
      return inOtherLane(lane - 1)
    default:
      return undefined
  }
}
