import { type ReactNode, useMemo, useState } from 'react'
import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { type DataCardProps, OrletCardFrame, PartialBanner } from '../frame/card-frame.tsx'
import { CardInferenceList } from '../frame/inference-list.tsx'
import { useElementWidth } from '../frame/use-element-width.ts'
import { CardButton } from '../kit/footer.tsx'
import { CardIcon } from '../kit/icon.tsx'
import { CardDelta } from '../kit/marks.tsx'
import { CardBody, newWindow } from '../kit/surface.tsx'
import { ChartTable } from './chart-table.tsx'
import { BlankChartSkeleton } from './draw/blank-skeleton.tsx'
import { HeatChart } from './draw/heat-chart.tsx'
import { HorizontalBarsChart } from './draw/horizontal-bars.tsx'
import { NumberTrend } from './draw/number-trend.tsx'
import { SeriesChart } from './draw/series-chart.tsx'
import { ShareChart } from './draw/share-chart.tsx'
import { type ChartHeadlineText, chooseHeadline, latestFigures } from './headline.ts'
import { chooseChartForm } from './model/choose-form.ts'
import { axisOf } from './model/series-data.ts'
import { createKeyLabels } from './scale/axis-keys.ts'
import { type ChartLayout, layOutChart } from './scale/layout.ts'
import { createChartTable } from './table.ts'
import type { ChartModel } from './types.ts'
import './chart.css'

export interface OrletChartCardProps extends DataCardProps<ChartSpec> {
  /** That of the machine, unless the chart has its own. */
  timeZone?: string
}

/** Numbers in the form that fits them and the width of the card. */
export function OrletChartCard({ spec, sourceIcon, onOpenLink, timeZone }: OrletChartCardProps) {
  const [width, widthRef] = useElementWidth()
  const [showsTable, setShowsTable] = useState(false)
  const { subheading, inference: _, ...head } = spec
  const model = useMemo(() => (width === null ? null : chooseChartForm(spec, width)), [spec, width])
  const hasFooter = model !== null && model.form !== 'error' && model.form !== 'empty'
  return (
    <OrletCardFrame
      spec={head}
      sourceIcon={sourceIcon}
      onOpenLink={onOpenLink}
      count={subheading}
      empty="No data in this range."
      partialInBody
      footer={
        hasFooter ? (
          <ChartFooter
            spec={spec}
            showsTable={showsTable}
            onToggle={model.form === 'table' ? undefined : () => setShowsTable(!showsTable)}
          />
        ) : undefined
      }
    >
      <CardBody>
        <div ref={widthRef} className="chart-body">
          {model && width !== null && (
            <ChartBody spec={spec} model={model} width={width} timeZone={timeZone} showsTable={showsTable} />
          )}
        </div>
      </CardBody>
    </OrletCardFrame>
  )
}

interface ChartBodyProps {
  spec: ChartSpec
  model: ChartModel
  width: number
  timeZone: string | undefined
  showsTable: boolean
}

function ChartBody({ spec, model, width, timeZone, showsTable }: ChartBodyProps) {
  const layout = useMemo(
    () => (model.form === 'series' || model.form === 'scatter' ? layOutChart(spec, model, width, timeZone) : null),
    [spec, model, width, timeZone],
  )
  const headline = useMemo(() => {
    const keys = 'keys' in model ? model.keys : []
    return chooseHeadline(spec, model, createKeyLabels(keys, axisOf(spec), timeZone).long)
  }, [spec, model, timeZone])
  const isTable = showsTable || model.form === 'table'
  const table = useMemo(
    () => (isTable ? createChartTable(spec, model, timeZone) : null),
    [isTable, spec, model, timeZone],
  )
  if (model.form === 'empty' || model.form === 'error') return <BlankChartSkeleton spec={spec} width={width} />
  const notes = [...model.notes, ...(layout?.notes ?? [])]
  return (
    <>
      {headline && <ChartHeadline headline={headline} />}
      <CardInferenceList items={spec.inference} />
      {spec.status === 'partial' && <PartialBanner spec={spec} />}
      {table ? (
        <ChartTable spec={spec} table={table} />
      ) : (
        <Drawing spec={spec} model={model} layout={layout} timeZone={timeZone} />
      )}
      {notes.length > 0 && !showsTable && <p className="card-fine">{notes.join(' ')}</p>}
    </>
  )
}

function Drawing({
  spec,
  model,
  layout,
  timeZone,
}: Pick<ChartBodyProps, 'spec' | 'model' | 'timeZone'> & { layout: ChartLayout | null }): ReactNode {
  switch (model.form) {
    case 'series':
    case 'scatter':
      return layout && <SeriesChart heading={spec.heading} model={model} layout={layout} timeZone={timeZone} />
    case 'hbar':
      return <HorizontalBarsChart spec={spec} model={model} />
    case 'share':
      return <ShareChart spec={spec} model={model} />
    case 'heat':
      return <HeatChart model={model} timeZone={timeZone} />
    case 'number':
      return <NumberTrend model={model} timeZone={timeZone} />
    case 'numbers':
      return latestFigures(model, createKeyLabels(model.keys, model.axis, timeZone).long).map((figure, index) => (
        <ChartHeadline key={index} headline={figure} />
      ))
    default:
      return null
  }
}

function ChartHeadline({ headline: { value, delta, period, note } }: { headline: ChartHeadlineText }) {
  return (
    <p className="card-figure">
      <strong>{value}</strong>
      {delta && (
        <CardDelta dir={delta.dir} tone={delta.tone}>
          {delta.dir !== 'flat' && <span className="sr-only">{delta.dir} </span>}
          {delta.text}
        </CardDelta>
      )}
      <span>
        <b>{period}.</b> {note}
      </span>
    </p>
  )
}

function ChartFooter({
  spec: { footnote, source },
  showsTable,
  onToggle,
}: {
  spec: ChartSpec
  showsTable: boolean
  onToggle: (() => void) | undefined
}) {
  return (
    <footer className="chart-footer">
      {footnote && <p className="card-fine">{footnote}</p>}
      <div>
        {onToggle && (
          <CardButton variant="quiet" size="sm" onClick={onToggle}>
            <CardIcon name={showsTable ? 'bars' : 'table'} />
            {showsTable ? 'Show chart' : 'Show as table'}
          </CardButton>
        )}
        <a href={source.url} {...newWindow} className="card-button card-button-quiet card-button-sm">
          Open in {source.tool}
          <CardIcon name="out" size={12} />
        </a>
      </div>
    </footer>
  )
}
