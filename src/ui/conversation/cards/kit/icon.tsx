import type { ReactNode } from 'react'

interface Figure {
  /** Side of the view box. */
  units: number
  strokeWidth: number
  content: ReactNode
}

const figure = (paths: string, strokeWidth = 1.4, units = 16): Figure => ({
  units,
  strokeWidth,
  content: <path d={paths} />,
})

const figures = {
  orlet: figure('M8 1.8c.5 3.7 2.5 5.7 6.2 6.2-3.7.5-5.7 2.5-6.2 6.2-.5-3.7-2.5-5.7-6.2-6.2 3.7-.5 5.7-2.5 6.2-6.2Z'),
  globe: figure('M14 8A6 6 0 1 1 2 8a6 6 0 0 1 12 0ZM2.2 8h11.6M8 2c3.4 3.6 3.4 8.4 0 12M8 2C4.6 5.6 4.6 10.4 8 14'),
  github: figure(
    'M10 20.57C6.57 21.72 3.71 20.57 2 17M10 22v-3.24c0-.6.18-1.12.48-1.59.2-.32.06-.78-.3-.88C7.13 15.45 5 14.1 5 9.65c0-1.16.38-2.25 1.05-3.2.17-.24.25-.36.27-.46.02-.11-.02-.25-.09-.53a5.4 5.4 0 0 1 .16-3.43s.88-.29 2.88.96c.45.28.68.43.88.46.2.03.47-.04 1.01-.17a9.8 9.8 0 0 1 4.68 0c.54.13.81.2 1.01.17.2-.03.43-.18.88-.46 2-1.25 2.88-.96 2.88-.96.42 1.09.44 2.3.16 3.43-.07.28-.1.42-.09.53.02.1.1.22.27.46A5.5 5.5 0 0 1 22 9.65c0 4.46-2.13 5.8-5.18 6.64-.36.1-.5.56-.3.88.3.47.48.99.48 1.59V22',
    2,
    24,
  ),
  linear: figure('M1.9 9.3 6.7 14.1M2.2 6.6l7.2 7.2M3.6 4.2l8.2 8.2M6 2.4l7.6 7.6M9.7 2a6 6 0 0 1 4.3 4.3'),
  sentry: figure(
    'M6.2 4.6 8 1.9l6 10.9h-2.6M6.2 4.6a9.6 9.6 0 0 1 5.2 8.2M6.2 4.6 2 12.8h2.6M4.6 8.2a6 6 0 0 1 3.7 4.6H6.6',
  ),
  posthog: figure('M2 13.6V9.8l3.8 3.8ZM2 6.2l7.4 7.4M2 2.6l11 11M7.2 4.2l6.2 6.2'),
  supabase: figure('M8.8 1.9v5.3h4.6L7.2 14.1V8.8H2.6Z'),
  out: figure('M5 3.5h7.5V11M12.3 3.7 3.6 12.4'),
  chevron: figure('M3.6 6 8 10.4 12.4 6'),
  'chevron-right': figure('m6 3.6 4.4 4.4L6 12.4'),
  arrow: figure('M2.8 8h10.4M9.2 4 13.2 8l-4 4'),
  up: figure('M8 13V3.4M3.8 7.4 8 3.2l4.2 4.2', 1.5),
  down: figure('M8 3v9.6M3.8 8.6 8 12.8l4.2-4.2', 1.5),
  check: figure('m3.4 8.6 3 3 6.2-7', 1.5),
  table: figure(
    'M2.5 4A1.5 1.5 0 0 1 4 2.5h8A1.5 1.5 0 0 1 13.5 4v8a1.5 1.5 0 0 1-1.5 1.5H4A1.5 1.5 0 0 1 2.5 12ZM2.5 6.2h11M2.5 9.8h11M6.4 6.2v7.3',
  ),
  bars: figure('M2.5 13.5h11M4.2 11V7.5M8 11V3M11.8 11V5.6', 1.5),
}

export type CardIconName = keyof typeof figures

function isCardIcon(name: string): name is CardIconName {
  return Object.hasOwn(figures, name)
}

/** An icon by its name, or by that of an outside tool. A tool without a figure of its own is a globe. */
export function CardIcon({ name, size = 14, className }: { name: string; size?: number; className?: string }) {
  const key = name.toLowerCase()
  const { units, strokeWidth, content } = figures[isCardIcon(key) ? key : 'globe']
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox={`0 0 ${units} ${units}`}
      fill="none"
      stroke="currentColor"
      strokeWidth={strokeWidth}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={`card-icon ${className ?? ''}`}
    >
      {content}
    </svg>
  )
}
