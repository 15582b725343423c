import { type FocusEvent, type PointerEvent, useEffect, useMemo, useRef, useState } from 'react'
import { formatClock } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { TooltipPopup, TooltipRoot } from '#ui/base/kit/tooltip.tsx'
import { formatAttentionAge } from '../attention.ts'
import { eventColours } from './lane-row.tsx'
import { cleanSnippet, type RadarLane } from './lanes.ts'

const openAfterMs = 80

/** Follows which event the pointer or the keyboard is on. One tooltip serves them all. */
export function useRadarTooltip() {
  const [target, setTarget] = useState<HTMLElement | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const handlers = useMemo(() => {
    const close = () => {
      clearTimeout(timer.current)
      setTarget(null)
    }
    const follow = (event: PointerEvent | FocusEvent) => {
      const found = (event.target as Element).closest<HTMLElement>('[data-event]')
      clearTimeout(timer.current)
      if (!found || found.dataset.event === '-1') return setTarget(null)
      timer.current = setTimeout(() => setTarget(found), openAfterMs)
    }
    return { close, watch: { onPointerOver: follow, onPointerLeave: close, onFocusCapture: follow, onBlur: close } }
  }, [])
  return { target, ...handlers }
}

export interface RadarTooltipProps {
  target: HTMLElement | null
  lanes: readonly RadarLane[]
  generatedAt: string
  onClose: () => void
}

export function RadarTooltip({ target, lanes, generatedAt, onClose }: RadarTooltipProps) {
  const lane = lanes[Number(target?.dataset.lane)]
  const event = lane?.events[Number(target?.dataset.event)]
  if (!target?.isConnected || !lane || !event) return null
  const age = formatAttentionAge(Date.parse(generatedAt), event.at)
  const snippet = event.text && cleanSnippet(event.text)
  return (
    <TooltipRoot open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <TooltipPopup
        anchor={target}
        side="top"
        sideOffset={8}
        className="pointer-events-none flex-col items-start gap-0.5"
      >
        <span className="flex min-w-0 items-center gap-1.5">
          <span className={mergeClassNames('size-2 shrink-0 rounded-full', eventColours[event.kind])} />
          <span dir="auto" className="truncate">
            {lane.name}
          </span>
          <span className="shrink-0 font-normal text-fg-muted">· {event.label}</span>
        </span>
        {snippet && (
          <span dir="auto" className="line-clamp-3 font-normal wrap-anywhere">
            {snippet}
          </span>
        )}
        <span className="font-normal text-fg-muted">
          {event.earlier ? `${age ?? 'earlier'}, before this window` : `${formatClock(event.at)} · ${age}`}
        </span>
      </TooltipPopup>
    </TooltipRoot>
  )
}
