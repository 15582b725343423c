import type { CSSProperties } from 'react'
import type { ChartAxis } from '#shared/records/cards/chart.ts'
import { formatDecimals } from '../../format/numbers.ts'
import { createKeyLabels } from '../scale/axis-keys.ts'
import { countUnit, decimalsOf, formatChartValue } from '../scale/chart-value.ts'
import type { MatrixModel } from '../types.ts'

const categories: ChartAxis = { type: 'category' }

/** What the cells count, for units that their texts leave out. */
function unitName({ unit }: MatrixModel['matrix']): string | null {
  if (unit.kind === 'percent') return '%'
  if (unit.kind === 'currency') return unit.code
  return unit.kind === 'custom' ? unit.suffix : null
}

/** The text turns before the cell comes too near to its colour: in the dark theme earlier than in the light one. */
function describeHeat(percent: number): 'warm' | 'hot' | undefined {
  if (percent > 84) return 'hot'
  return percent > 78 ? 'warm' : undefined
}

const widthOf = (text: string) => text.replaceAll(/[.,]/g, '').length * 7 + 4

/** "16k": the two or three digits that there is room for in any cell. */
function writeShort(value: number): string {
  const digits = Math.log10(Math.abs(value)) % 3 < 2 ? 2 : 3
  return formatChartValue(Number(value.toPrecision(digits)), countUnit, { mode: 'axis' })
}

/** Whole numbers, unless those would be too long for the cells or all the same. */
export function createCellWriter({
  matrix: { unit, values },
  lowest,
  highest,
  columnWidth,
}: Pick<MatrixModel, 'matrix' | 'lowest' | 'highest' | 'columnWidth'>): (value: number) => string {
  if (unit.kind === 'duration' || unit.kind === 'bytes') return (value) => formatChartValue(value, unit)
  const largest = Math.max(-lowest, highest)
  const decimals = largest < 10 ? decimalsOf(values.flat(), largest <= 1 ? 2 : 1) : 0
  const isTight = [lowest, highest].some((value) => widthOf(formatDecimals(value, decimals)) > columnWidth)
  if (!isTight) return (value) => formatDecimals(value, decimals)
  return (value) => (Math.abs(value) < 1000 ? formatDecimals(value, Math.min(1, decimals)) : writeShort(value))
}

/** Two dimensions as a grid. The more, the darker. */
export function HeatChart({ model, timeZone }: { model: MatrixModel; timeZone: string | undefined }) {
  const { matrix, lowest, highest } = model
  const { rows, cols, values, row_dim = categories, col_dim = categories } = matrix
  const rowLabels = createKeyLabels(rows, row_dim, timeZone)
  const colLabels = createKeyLabels(cols, col_dim, timeZone)
  const name = unitName(matrix)
  const writeCell = createCellWriter(model)
  const heading = [col_dim.label, name && `values in ${name}`].filter(Boolean).join(', ')
  return (
    <table className="chart-heat">
      <thead>
        <tr>
          <th scope="col">{row_dim.label}</th>
          <th colSpan={cols.length}>{heading}</th>
        </tr>
        <tr>
          <td />
          {cols.map((col, index) => (
            <th key={index} scope="col" title={colLabels.long(col)}>
              {colLabels.short(col).replace(/^\D+ (?=\d+$)/, '')}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, rowIndex) => (
          <tr key={rowIndex}>
            <th scope="row">{rowLabels.short(row)}</th>
            {values[rowIndex]!.map((value, index) => {
              if (value === null) {
                return (
                  <td key={index} data-blank>
                    <span className="sr-only">no value</span>
                  </td>
                )
              }
              const heat = Math.round(8 + (92 * (value - lowest)) / (highest - lowest || 1))
              return (
                <td key={index} data-heat={describeHeat(heat)} style={{ '--heat': `${heat}%` } as CSSProperties}>
                  {writeCell(value)}
                </td>
              )
            })}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
