import { type FocusEvent, type KeyboardEvent, memo, useRef, useState } from 'react'
import { blocksOf, DrawnWhenNear } from '#ui/base/common/drawn-when-near.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { bucketLabels } from '../attention.ts'
import { BucketDot } from '../bucket-dot.tsx'
import { LaneRow } from './lane-row.tsx'
import type { RadarLane } from './lanes.ts'
import { RadarScale } from './radar-scale.tsx'
import { RadarTooltip, useRadarTooltip } from './radar-tooltip.tsx'
import { keyAt, placeAfterKey, tabStopOf } from './roving-focus.ts'

export interface ActivityRadarProps {
  lanes: readonly RadarLane[]
  generatedAt: string
  windowHours: number
  currentId: string | null
  onChoose: (agentId: string) => void
}

const laneHeight = 40
const headingHeight = 24

const isFirstOfBucket = (lanes: readonly RadarLane[], index: number) =>
  lanes[index]?.item.bucket !== lanes[index - 1]?.item.bucket

const heightOf = (lanes: readonly RadarLane[], start: number, count: number) =>
  Array.from({ length: count }, (_, place) => isFirstOfBucket(lanes, start + place)).reduce(
    (height, isFirst) => height + laneHeight + (isFirst ? headingHeight : 0),
    0,
  )

/** What happened lately, agent by agent. */
export const ActivityRadar = memo(function ActivityRadar({
  lanes,
  generatedAt,
  windowHours,
  currentId,
  onChoose,
}: ActivityRadarProps) {
  const figure = useRef<HTMLElement>(null)
  const [focused, setFocused] = useState<string | null>(null)
  const { target, watch, close } = useRadarTooltip()
  const tabStop = tabStopOf(lanes, focused, currentId)
  const holdsTabStop = ({ agentId }: RadarLane) => tabStop?.startsWith(`${agentId}:`) ?? false

  function onFocus(event: FocusEvent): void {
    const { radarKey } = (event.target as HTMLElement).dataset
    if (radarKey) setFocused(radarKey)
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { lane, event: index } = (event.target as HTMLElement).dataset
    if (lane === undefined || event.metaKey || event.ctrlKey || event.altKey) return
    const place = placeAfterKey(lanes, { lane: Number(lane), event: Number(index) }, event.key)
    if (place === undefined) return
    event.preventDefault()
    const key = place && keyAt(lanes, place)
    if (key) figure.current?.querySelector<HTMLElement>(`[data-radar-key="${CSS.escape(key)}"]`)?.focus()
  }

  return (
    <section aria-label="Last 24 hours" className="@container/radar">
      <h2 className="m-0 mb-2 flex items-center font-semibold">
        Last {windowHours} hours
        <Legend />
      </h2>
      {lanes.length === 0 ? (
        <p className="m-0 flex min-h-22 items-center justify-center gap-2 rounded-xl border border-line-soft text-fg-muted">
          <Icon icon={iconRegistry.CheckCircle2} tone="success" />
          Nothing happened in the last {windowHours} hours.
        </p>
      ) : (
        <figure
          ref={figure}
          aria-label={`Agent activity over the last ${windowHours} hours. Arrow keys move between events.`}
          onFocus={onFocus}
          onKeyDown={onKeyDown}
          {...watch}
          className="relative m-0 min-h-22 pt-1 pb-8 [--radar-heads:3rem] @min-[36rem]/radar:[--radar-heads:11rem]"
        >
          <RadarScale generatedAt={generatedAt} windowHours={windowHours} />
          {blocksOf(lanes).map(({ start, rows }) => (
            <DrawnWhenNear
              key={start}
              height={heightOf(lanes, start, rows.length)}
              isNeeded={start === 0 || rows.some(holdsTabStop)}
            >
              {() =>
                rows.map((lane, place) => {
                  const index = start + place
                  return (
                    <div key={lane.agentId} className="contents">
                      {isFirstOfBucket(lanes, index) && (
                        <p className="relative m-0 flex h-6 items-center gap-2 px-2 text-ui-sm text-fg-muted">
                          <BucketDot bucket={lane.item.bucket} />
                          <span className="hidden @min-[36rem]/radar:inline">{bucketLabels[lane.item.bucket]}</span>
                        </p>
                      )}
                      <LaneRow
                        lane={lane}
                        index={index}
                        isCurrent={lane.agentId === currentId}
                        tabStop={holdsTabStop(lane) ? tabStop : null}
                        onChoose={onChoose}
                      />
                    </div>
                  )
                })
              }
            </DrawnWhenNear>
          ))}
        </figure>
      )}
      <RadarTooltip target={target} lanes={lanes} generatedAt={generatedAt} onClose={close} />
    </section>
  )
})

const Legend = () => (
  <span aria-hidden className="ms-auto flex items-center gap-4 text-ui-xs font-normal text-fg-muted">
    <span className="flex items-center gap-1.5">
      <span className="size-2 rounded-full border-[1.5px] border-line-control" /> You wrote
    </span>
    <span className="flex items-center gap-1.5">
      <span className="size-2 rounded-full bg-fg" /> Replied
    </span>
    <span className="flex items-center gap-1.5">
      <span className="h-2 w-4 rounded-full bg-tone-success/25" /> Working
    </span>
  </span>
)
