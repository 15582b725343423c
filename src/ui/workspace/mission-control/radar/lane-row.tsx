import { memo } from 'react'
import { blockSize } from '#ui/base/common/drawn-when-near.tsx'
import { formatClock } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { bucketLabels } from '../attention.ts'
import { MissionAvatar } from '../mission-avatar.tsx'
import type { RadarEvent, RadarLane, RadarSpan } from './lanes.ts'
import { atPosition } from './radar-scale.tsx'
import { radarKey } from './roving-focus.ts'

export interface LaneRowProps {
  lane: RadarLane
  index: number
  isCurrent: boolean
  /** The key of the element in this lane that Tab leads to, if any. */
  tabStop: string | null
  onChoose: (agentId: string) => void
}

const focus =
  'outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid'

export const LaneRow = memo(function LaneRow({ lane, index, isCurrent, tabStop, onChoose }: LaneRowProps) {
  const { agentId, name, item, events, span } = lane
  const reason = item.reasons[0] ?? bucketLabels[item.bucket]
  const place = { 'data-lane': index }
  return (
    <div className="relative flex h-10 items-center [contain-intrinsic-size:auto_40px] [content-visibility:auto]">
      {(isCurrent || item.bucket === 'needs_you') && (
        <span
          aria-hidden
          className={mergeClassNames(
            'absolute inset-x-0.5 inset-y-[3px] rounded-lg',
            item.bucket === 'needs_you' ? 'bg-unread/6' : 'bg-fg/5',
            isCurrent && item.bucket === 'needs_you' && 'bg-unread/12',
          )}
        />
      )}
      <button
        type="button"
        title={name}
        aria-label={`${name}: ${reason}`}
        aria-current={isCurrent || undefined}
        data-radar-key={radarKey(agentId)}
        data-event={-1}
        {...place}
        tabIndex={tabStop === radarKey(agentId) ? 0 : -1}
        onClick={() => onChoose(agentId)}
        className={mergeClassNames(
          'relative flex h-full w-(--radar-heads) shrink-0 cursor-pointer items-center gap-2.5 rounded-lg px-2.5 text-start',
          isCurrent &&
            'before:absolute before:inset-y-3 before:start-0.5 before:w-[3px] before:rounded-full before:bg-fg',
          focus,
        )}
      >
        <MissionAvatar agentId={agentId} className="size-6" />
        <span className="hidden min-w-0 flex-col text-ui-compact leading-tight @min-[36rem]/radar:flex">
          <span dir="auto" className="truncate font-medium">
            {name}
          </span>
          <span className="truncate text-ui-xs text-fg-muted">{reason}</span>
        </span>
      </button>
      <div className="relative h-full min-w-0 flex-1">
        <span
          aria-hidden
          className="absolute top-1/2 h-px bg-line-soft"
          style={{ left: atPosition(0), right: '22px' }}
        />
        {span && <Span span={span} />}
        {events.map((event, eventIndex) => (
          <button
            key={event.id}
            type="button"
            aria-label={`${name}: ${event.label}, ${event.earlier ? 'more than a day ago' : formatClock(event.at)}`}
            data-radar-key={radarKey(agentId, event)}
            data-event={eventIndex}
            {...place}
            tabIndex={tabStop === radarKey(agentId, event) ? 0 : -1}
            onClick={() => onChoose(agentId)}
            style={{ left: atPosition(event.position) }}
            className={mergeClassNames(
              'absolute top-1/2 grid size-6 -translate-1/2 cursor-pointer place-items-center rounded-full',
              focus,
            )}
          >
            <Dot event={event} delay={index < blockSize ? Math.round(event.position * 520 + index * 24) : 0} />
          </button>
        ))}
      </div>
    </div>
  )
})

const dots: Readonly<Record<RadarEvent['kind'], string>> = {
  user: 'size-1.5 border-[1.5px] border-line-control bg-bg',
  reply: 'size-2 bg-fg',
  attention: 'size-[11px] bg-unread ring-[4.5px] ring-unread/20',
  failure: 'size-[11px] bg-tone-danger ring-[4.5px] ring-tone-danger/20',
}

export const eventColours: Readonly<Record<RadarEvent['kind'], string>> = {
  user: 'border-[1.5px] border-line-control',
  reply: 'bg-fg',
  attention: 'bg-unread',
  failure: 'bg-tone-danger',
}

const Dot = ({ event: { kind, earlier }, delay }: { event: RadarEvent; delay: number }) => (
  <>
    {earlier && (
      <svg viewBox="0 0 5 8" className="absolute start-[-9px] h-2 fill-none stroke-fg-muted" strokeWidth="1.5">
        <path d="M4 1 1 4l3 3" />
      </svg>
    )}
    <span
      style={{ transitionDelay: `${delay}ms` }}
      className={mergeClassNames(
        'rounded-full transition-[scale,opacity] duration-[520ms] ease-focus forced-color-adjust-none motion-reduce:transition-none starting:scale-20 starting:opacity-0',
        dots[kind],
      )}
    />
  </>
)

/** A run that still goes on, up to now. */
const Span = ({ span: { start, subagents } }: { span: RadarSpan }) => (
  <span
    aria-hidden
    className="@container/span absolute top-1/2 h-3.5 min-w-3.5 -translate-y-1/2 rounded-full bg-tone-success/20"
    style={{ right: '22px', width: `calc(${1 - start} * (100% - 46px))` }}
  >
    {subagents > 0 && (
      <span className="absolute end-1 bottom-full hidden text-[10px] leading-3 whitespace-nowrap text-fg-muted @min-[97px]/span:block">
        {subagents === 1 ? '1 subagent' : `${subagents} subagents`}
      </span>
    )}
    <svg viewBox="-7 -7 14 14" className="absolute -end-[7px] top-0 size-3.5 overflow-visible">
      <circle r="4" className="live-dot fill-tone-success" />
    </svg>
  </span>
)
