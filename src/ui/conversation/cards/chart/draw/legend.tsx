import { counted } from '#ui/base/common/counted.ts'
import { seriesTones } from '../model/series-data.ts'
import type { ChartLayout } from '../scale/layout.ts'
import type { ScatterModel, SeriesModel, SeriesTone } from '../types.ts'
import { LegendSwatch, type SwatchKind, swatchOf } from './swatch.tsx'

interface LegendItem {
  swatch: SwatchKind
  tone?: SeriesTone
  text: string
}

const isIncomplete = ({ incompleteFrom, values }: SeriesModel['series'][number]) =>
  values.slice(incompleteFrom).some((value) => value !== null)

function scatterItems({ points, names }: ScatterModel): LegendItem[] {
  const drawn = names
    .map((name, index) => ({ name, index }))
    .filter(({ index }) => points.some((point) => point.series === index))
  const items: LegendItem[] =
    drawn.length > 1
      ? drawn.map(({ name, index }) => ({ swatch: 'dot', tone: seriesTones[index % seriesTones.length]!, text: name }))
      : []
  if (points.some((point) => point.isIncomplete)) items.push({ swatch: 'hol', tone: 'muted', text: 'incomplete' })
  return items
}

function seriesItems({ series, density }: SeriesModel, hasMarkers: boolean): LegendItem[] {
  if (density) {
    return [
      { swatch: 'line', tone: 'data', text: 'median' },
      { swatch: 'rib', tone: 'data', text: 'middle 80%' },
      { swatch: 'rib2', tone: 'data', text: 'full range' },
    ]
  }
  const [first] = series
  const muted = series.filter((line) => line.isMuted).length
  const needsNames = series.length > 1 || hasMarkers || first!.role !== 'primary' || isIncomplete(first!)
  const items: LegendItem[] = needsNames
    ? series
        .filter((line) => !line.isMuted)
        .map(({ drawing, tone, name }) => ({ swatch: swatchOf[drawing], tone, text: name }))
    : []
  if (muted > 0) items.push({ swatch: 'line', tone: 'mute', text: counted(muted, 'other') })
  const growing = series.find(isIncomplete)
  if (growing) {
    const isBar = growing.drawing === 'bar'
    items.push({ swatch: isBar ? 'boxInc' : 'hol', tone: isBar ? growing.tone : 'muted', text: 'incomplete' })
  }
  return items
}

function markerItems({ markers }: ChartLayout): LegendItem[] {
  return (['release', 'incident', 'note'] as const).flatMap((kind) => {
    const own = markers.filter(({ annotation }) => annotation.kind === kind)
    if (own.length === 0) return []
    const isPeriod = own.some(({ start, end }) => end > start)
    return [{ swatch: isPeriod ? 'rng' : kind === 'note' ? 'mkNote' : 'mk', text: kind } as const]
  })
}

export function ChartLegend({ model, layout }: { model: SeriesModel | ScatterModel; layout: ChartLayout }) {
  const items = [
    ...(model.form === 'scatter' ? scatterItems(model) : seriesItems(model, layout.markers.length > 0)),
    ...markerItems(layout),
  ]
  if (items.length === 0) return null
  return (
    <ul className="card-legend">
      {items.map(({ swatch, tone, text }, index) => (
        <li key={index}>
          <LegendSwatch kind={swatch} {...(tone && { tone })} />
          {text}
        </li>
      ))}
    </ul>
  )
}
