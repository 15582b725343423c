import { describe, expect, it } from 'vitest'
import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import { chooseRecordsLayout } from './choose-layout.ts'
import { fitRecordColumns } from './fit-columns.ts'
import { sortRecords } from './sort-records.ts'
import { sparklineShape } from './sparkline.tsx'

const title: RecordField = { key: 'title', label: 'Title', type: 'text', role: 'title' }
const group: RecordField = { key: 'state', label: 'State', type: 'text', role: 'group' }
const records = (count: number, groups: number): ListedRecord[] =>
  Array.from({ length: count }, (_, index) => ({
    id: String(index),
    values: { title: `Record ${index}`, state: `Group ${index % groups}` },
  }))

describe('layout', () => {
  it.each<[RecordsSpec['layout'], RecordField[], ListedRecord[], string]>([
    ['auto', [title, group], records(1, 1), 'card'],
    ['auto', [title, group], records(40, 6), 'board'],
    ['auto', [title, group], records(41, 3), 'list'],
    ['auto', [group], records(41, 3), 'table'],
    ['auto', [title, group], records(14, 7), 'list'],
    ['board', [title], records(3, 1), 'list'],
    ['card', [title], records(2, 1), 'list'],
    ['table', [title], records(1, 1), 'table'],
  ])('%s', (layout, fields, list, chosen) => {
    expect(chooseRecordsLayout({ layout, fields, records: list })).toBe(chosen)
  })
})

it('shows at least two columns, however wide they are', () => {
  const fields = ['a', 'b', 'c'].map((key): RecordField => ({ key, label: key, type: 'text' }))
  const values = { a: 'x'.repeat(900), b: 'y'.repeat(900), c: 'z' }
  const { narrow, wide } = fitRecordColumns(fields, [{ id: '1', values }], { readAt: 0 })
  expect([narrow.length, wide.length]).toEqual([2, 2])
})

it('sorts what has no value to the end, both ways', () => {
  const field: RecordField = { key: 'n', label: 'N', type: 'number' }
  const list = [3, null, 1, 2].map((n, index): ListedRecord => ({ id: String(index), values: { n } }))
  const sorted = (direction: 'asc' | 'desc') => sortRecords(list, field, direction).map(({ values }) => values.n)
  expect([sorted('asc'), sorted('desc')]).toEqual([
    [1, 2, 3, null],
    [3, 2, 1, null],
  ])
})

it('draws a value between gaps as a dot', () => {
  expect(sparklineShape([null, 3, null])).toEqual({ lines: [], dots: [[24, 15]] })
  expect(sparklineShape([3])).toBeNull()
  expect(sparklineShape([1, 2, null, 4])?.lines).toHaveLength(1)
})
