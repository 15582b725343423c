import { Text } from '#ui/base/kit/text.tsx'
import type { ComputerUsage } from '#ui/state/api/agent-computer-records.ts'
import { formatGigabytes } from './machine-texts.ts'
import { trendPoints } from './usage-trend.ts'

const maxSamples = 60
const isKnown = (value: number | null) => value !== null

/** What the computer does right now. */
export function LiveUsageTiles({ usage }: { usage: ComputerUsage }) {
  const samples = usage.samples.slice(-maxSamples)
  const last = samples.at(-1)
  if (!last) return null
  const loads = samples.map(({ cpu_percent }) => cpu_percent)
  const load = loads.findLast(isKnown) ?? null
  const peak = Math.round(Math.max(0, ...loads.filter(isKnown)))
  const total = formatGigabytes(usage.memory_total_mb)
  const used = formatGigabytes(last.memory_used_mb)
  const percent = load === null ? null : `${Math.round(load)}%`
  return (
    <div
      role="group"
      aria-label={`Live usage: CPU ${percent ?? 'measuring'}, memory ${used} of ${total} GB`}
      className="grid grid-cols-2 gap-6"
    >
      <UsageTile
        label="CPU"
        value={percent ?? '—'}
        detail={percent === null ? 'Measuring…' : `Peak ${peak}% in 2 min`}
        values={loads}
        tone="cpu"
      />
      <UsageTile
        label="Memory"
        value={`${used} GB`}
        detail={`of ${total} GB`}
        values={samples.map(({ memory_used_mb }) => (100 * memory_used_mb) / usage.memory_total_mb)}
        tone="memory"
      />
    </div>
  )
}

interface UsageTileProps {
  label: string
  value: string
  detail: string
  values: readonly (number | null)[]
  tone: 'cpu' | 'memory'
}

const UsageTile = ({ label, value, detail, values, tone }: UsageTileProps) => (
  <div className="flex min-w-0 flex-col">
    <div className="flex justify-between gap-2">
      <Text tone="muted">{label}</Text>
      <Text weight="medium" tabular>
        {value}
      </Text>
    </div>
    <UsageTrendLine values={values} tone={tone} />
    <Text size="sm" tone="muted" truncate className="mt-1">
      {detail}
    </Text>
  </div>
)

const inks = { cpu: 'text-tone-info', memory: 'text-tone-success' }

function UsageTrendLine({ values, tone }: Pick<UsageTileProps, 'values' | 'tone'>) {
  const points = trendPoints(values)
  const [first, last] = [points[0]?.split(',')[0], points.at(-1)?.split(',')[0]]
  return (
    <svg aria-hidden viewBox="0 0 120 32" preserveAspectRatio="none" className={`mt-1 h-8 w-full ${inks[tone]}`}>
      <line x1="0" x2="120" y1="31.5" y2="31.5" vectorEffect="non-scaling-stroke" className="stroke-line" />
      {points.length > 0 && (
        <>
          <polygon points={`${first},32 ${points.join(' ')} ${last},32`} fill="currentColor" opacity="0.15" />
          <polyline
            points={points.join(' ')}
            fill="none"
            stroke="currentColor"
            strokeWidth="1.5"
            strokeLinejoin="round"
            strokeLinecap="round"
            vectorEffect="non-scaling-stroke"
          />
        </>
      )}
    </svg>
  )
}
