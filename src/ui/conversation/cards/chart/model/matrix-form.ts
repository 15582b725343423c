import type { ChartMatrix } from '#shared/records/cards/chart.ts'
import type { MatrixModel } from '../types.ts'

export function chooseMatrixForm(matrix: ChartMatrix, width: number): MatrixModel {
  const { cols, unit, values } = matrix
  const leastWidth = unit.kind === 'duration' || unit.kind === 'bytes' ? 46 : 27
  const columnWidth = (width - 58) / cols.length
  const fits = columnWidth >= leastWidth
  const cells = values.flat()
  const known = cells.filter((cell) => cell !== null)
  const notes: string[] = []
  if (known.length < cells.length) notes.push('Blank cells have no value yet.')
  if (!fits)
    notes.push(
      `${cols.length} columns do not fit at this width, so this is the table. A wider column draws the heatmap.`,
    )
  return {
    form: fits ? 'heat' : 'table',
    matrix,
    lowest: Math.min(...known),
    highest: Math.max(...known),
    columnWidth,
    notes,
    why: fits ? 'a matrix is a heatmap' : 'a matrix is a heatmap, but it does not fit here, so the table',
  }
}
