import type { ReactNode } from 'react'
import type { SeriesDrawing, SeriesTone } from '../types.ts'

const line = (dash?: string, strokeWidth = 2) => (
  <path className="chart-line" strokeWidth={strokeWidth} strokeDasharray={dash} d="M1 5h12" />
)
const box = (opacity?: number) => <rect className="chart-fill" width={10} height={10} rx={2} opacity={opacity} />

const figures = {
  box: { width: 10, figure: box() },
  boxInc: { width: 10, figure: box(0.38) },
  dot: { width: 8, figure: <circle className="chart-fill" cx={4} cy={5} r={3} /> },
  line: { width: 14, figure: line() },
  step: { width: 14, figure: line('6 4', 1.5) },
  fc: { width: 14, figure: line('.1 4') },
  tick: { width: 14, figure: <path className="chart-tick" d="M2 5h10" /> },
  hol: { width: 8, figure: <circle className="chart-line" strokeWidth={1.5} cx={4} cy={5} r={3} /> },
  rib: { width: 14, figure: <rect className="chart-fill" y={1} width={14} height={8} rx={1} opacity={0.34} /> },
  rib2: { width: 14, figure: <rect className="chart-fill" y={1} width={14} height={8} rx={1} opacity={0.14} /> },
  mk: { width: 6, figure: <path className="chart-marker" d="M3 0v10" /> },
  mkNote: { width: 6, figure: <path className="chart-marker" data-kind="note" d="M3 0v10" /> },
  rng: { width: 10, figure: <rect className="chart-period" width={10} height={10} rx={2} /> },
} satisfies Record<string, { width: number; figure: ReactNode }>

export type SwatchKind = keyof typeof figures

/** A small piece of the drawing beside its name. */
export function LegendSwatch({ kind, tone }: { kind: SwatchKind; tone?: SeriesTone }) {
  const { width, figure } = figures[kind]
  return (
    <svg aria-hidden="true" width={width} height={10} data-tone={tone} className="chart-swatch">
      {figure}
    </svg>
  )
}

export const swatchOf: Readonly<Record<SeriesDrawing, SwatchKind>> = {
  bar: 'box',
  area: 'box',
  line: 'line',
  tick: 'tick',
  step: 'step',
  dots: 'fc',
}
