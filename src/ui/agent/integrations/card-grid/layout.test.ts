import { expect, test } from 'vitest'
import { placeSections } from './layout.ts'

const measures = { rowHeight: 100, headHeight: 50, gap: 20 }
const drawn = (top: number, counts: number[]) =>
  placeSections(counts, { columns: 3, top, height: 400 }, measures).map(({ firstRow, endRow }) => [firstRow, endRow])

test('only the rows in view are drawn, with one more at each end', () => {
  expect(drawn(0, [3, 300])).toEqual([
    [0, 1],
    [0, 3],
  ])
  // The second section begins at 170, its cards at 220.
  expect(drawn(5220, [3, 300])).toEqual([
    [1, 1],
    [49, 55],
  ])
})

test('a search that leaves few cards shows them, however far was scrolled before', () => {
  expect(drawn(30_000, [4])).toEqual([[0, 2]])
})
