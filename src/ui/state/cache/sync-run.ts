import type { SyncConfig } from '@tanstack/db'
import type { Row } from './rows.ts'

/** What a collection gives to its source. */
export type SyncRun<T extends Row> = Parameters<SyncConfig<T, string>['sync']>[0]

/** By id; undefined takes the row away. */
export type RowChanges<T> = ReadonlyMap<string, T | undefined>

export function writeRows<T extends Row>(run: SyncRun<T>, changes: RowChanges<T>): void {
  if (changes.size === 0) return
  run.begin()
  for (const [key, value] of changes) run.write(value ? { type: 'update', value } : { type: 'delete', key })
  const receipt = run.commit()
  // It fails only when the collection ends before the rows could show.
  if (receipt !== true) receipt.catch(() => undefined)
}

export function applyChanges<T>(rows: Map<string, T>, changes: RowChanges<T>): void {
  for (const [key, row] of changes) {
    if (row) rows.set(key, row)
    else rows.delete(key)
  }
}

export const byId = <T extends Row>(rows: readonly T[]): Map<string, T> => new Map(rows.map((row) => [row.id, row]))

/** What turns the one list into the other. Rows are compared by identity. */
export function changesBetween<T>(before: ReadonlyMap<string, T>, after: ReadonlyMap<string, T>): RowChanges<T> {
  const changes = new Map<string, T | undefined>()
  for (const [key, row] of after) if (before.get(key) !== row) changes.set(key, row)
  for (const key of before.keys()) if (!after.has(key)) changes.set(key, undefined)
  return changes
}

/** The parts of a write request. */
export const storedChange = <T extends Row>(changes: RowChanges<T>) => ({
  put: [...changes.values()].filter((row) => row !== undefined),
  remove: [...changes].flatMap(([key, row]) => (row ? [] : [key])),
})
