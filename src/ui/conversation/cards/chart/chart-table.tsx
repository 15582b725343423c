import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { formatCount } from '../format/numbers.ts'
import { SidewaysScroll } from '../frame/sideways-scroll.tsx'
import { useGrowingCount } from '../frame/use-growing-count.ts'
import { valueUnit } from './model/series-data.ts'
import { decimalsOf, formatChartValue } from './scale/chart-value.ts'
import type { ChartTableData } from './table.ts'

const mostRows = 500
const rowsAtOnce = 60

export function ChartTable({ spec, table }: { spec: ChartSpec; table: ChartTableData }) {
  const { columns, rowCount } = table
  const shown = useGrowingCount(Math.min(mostRows, rowCount), rowsAtOnce)
  const { thresholds = [], heading, source } = spec
  const unit = valueUnit(spec)
  return (
    <>
      <SidewaysScroll label="more columns" className="chart-table">
        <table aria-label={`${heading}, table`}>
          <thead>
            <tr>
              {columns.map((title, index) => (
                <th key={index} scope="col">
                  {title}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {Array.from({ length: shown }, (_, index) => {
              const [first, ...rest] = table.row(index)
              return (
                <tr key={index}>
                  <th scope="row">{first}</th>
                  {rest.map((text, place) => (
                    <td key={place}>{text}</td>
                  ))}
                </tr>
              )
            })}
          </tbody>
        </table>
      </SidewaysScroll>
      {rowCount > mostRows && (
        <p className="card-fine">
          <b>
            Showing the first {mostRows} of {formatCount(rowCount)} rows.
          </b>{' '}
          The rest are in {source.tool}.
        </p>
      )}
      {thresholds.length > 0 && (
        <p className="card-fine">
          {thresholds
            .map(
              ({ label, value }) =>
                `${label}: ${formatChartValue(value, unit, { mode: 'full', decimals: decimalsOf([value], 10) })}`,
            )
            .join(' · ')}
        </p>
      )}
    </>
  )
}
