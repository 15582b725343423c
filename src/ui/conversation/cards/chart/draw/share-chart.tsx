import { seriesTones } from '../model/series-data.ts'
import { writeValue } from '../readout.ts'
import type { ChartSpec } from '#shared/records/cards/chart.ts'
import type { KeyedModel, SeriesTone } from '../types.ts'
import { SidewaysScroll } from '../../frame/sideways-scroll.tsx'
import { LegendSwatch } from './swatch.tsx'

/** "8.7%", "48%" */
export function writeShare(value: number | null, sum: number): string {
  if (value === null || sum === 0) return '–'
  const percent = (value / sum) * 100
  return `${percent.toFixed(percent < 10 ? 1 : 0)}%`
}

/** The parts of one whole, as one bar and a list. */
export function ShareChart({ spec, model: { keys, series } }: { spec: ChartSpec; model: KeyedModel }) {
  const [whole] = series
  const values = whole!.values
  const sum = values.reduce<number>((total, value) => total + (value ?? 0), 0)
  const ranked = [...keys.keys()].sort((first, second) => (values[second] ?? -1) - (values[first] ?? -1))
  const tones = new Map(ranked.map((index, rank): [number, SeriesTone] => [index, seriesTones[rank] ?? 'mute']))
  return (
    <>
      <div aria-hidden="true" className="chart-split">
        {keys.map((key, index) => (
          <i
            key={key}
            data-tone={tones.get(index)}
            style={{ flexGrow: sum > 0 ? (100 * (values[index] ?? 0)) / sum : 0 }}
          />
        ))}
      </div>
      <SidewaysScroll label="more columns">
        <table className="chart-parts">
          <thead>
            <tr>
              <th scope="col">{spec.x?.label}</th>
              <th scope="col">{whole!.name}</th>
              <th scope="col">Share</th>
            </tr>
          </thead>
          <tbody>
            {keys.map((key, index) => (
              <tr key={key}>
                <th scope="row">
                  <LegendSwatch kind="box" tone={tones.get(index)!} />
                  {key}
                </th>
                <td>{writeValue(values[index], whole!)}</td>
                <td>{writeShare(values[index] ?? null, sum)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </SidewaysScroll>
    </>
  )
}
