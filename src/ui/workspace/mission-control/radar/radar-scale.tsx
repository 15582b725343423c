import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { hourTicks } from './ticks.ts'

/** Where a moment stands on the plot, which keeps room for its outermost dots. */
export const atPosition = (position: number) => `calc(24px + ${position} * (100% - 46px))`

const roomForNow = 36

export interface RadarScaleProps {
  generatedAt: string
  windowHours: number
}

/** The hours behind the lanes. */
export function RadarScale({ generatedAt, windowHours }: RadarScaleProps) {
  const plot = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setWidth(Math.round(entry!.contentRect.width)))
    observer.observe(plot.current!)
    return () => observer.disconnect()
  }, [])
  const ticks = useMemo(
    () => hourTicks(Date.parse(generatedAt), windowHours, width < 520 ? 6 : 3),
    [generatedAt, windowHours, width],
  )
  const axis = Math.max(1, width - 46)
  return (
    <div ref={plot} aria-hidden className="absolute inset-y-0 end-0 start-(--radar-heads) text-ui-xs text-fg-subtle">
      {width > 0 && (
        <>
          {ticks
            .filter(({ position }) => (1 - position) * axis >= roomForNow)
            .map(({ position, label }) => (
              <Tick key={position} position={position} label={label} className="border-dashed border-line-soft" />
            ))}
          <Tick position={1} label="Now" className="border-line-strong font-semibold text-fg-muted" />
        </>
      )}
    </div>
  )
}

const Tick = ({ position, label, className }: { position: number; label: string; className: string }) => (
  <span className={`absolute top-0 bottom-7 border-s ${className}`} style={{ left: atPosition(position) }}>
    <span className="absolute top-full mt-2 -translate-x-1/2 tabular-nums">{label}</span>
  </span>
)
