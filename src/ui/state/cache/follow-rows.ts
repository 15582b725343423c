import type { Row } from './rows.ts'
import type { RowChange, RowCollection } from './types.ts'

/**
 * Tells of every change from now on, and starts the collection. By itself the library would keep quiet when a row goes
 * that was there before.
 */
export function followRows<T extends Row>(
  collection: RowCollection<T>,
  listener: (changes: readonly RowChange<T>[]) => void,
): () => void {
  const subscription = collection.subscribeChanges(listener, { includeInitialState: false })
  return () => subscription.unsubscribe()
}
