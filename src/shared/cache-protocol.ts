/**
 * What the page asks of its cache file. Both requests are plain data: they are copied from the page to the core and
 * from there to the worker.
 */

/** `sync-present`: the service can fill the collection again. `sync-absent`: the file holds the only copy. */
export type CacheMode = 'sync-present' | 'sync-absent'

export interface CacheRow {
  readonly id: string
}

export interface CacheLoadRequest {
  readonly kind: 'load'
  readonly collection: string
  readonly version: number
  readonly mode: CacheMode
  /** Only these rows. */
  readonly ids?: readonly string[]
  /** Only the rows after this one: the `next` of the answer before. */
  readonly after?: string
  /** An answer could not be read: without the rows that are no JSON, or with their copies. */
  readonly mend?: boolean
}

export interface CacheWriteRequest {
  readonly kind: 'write'
  readonly collection: string
  readonly version: number
  readonly put: readonly CacheRow[]
  readonly remove: readonly string[]
  /** Deletes the whole collection first, so an empty write with `replace` forgets it. */
  readonly replace: boolean
}

export type CacheRequest = CacheLoadRequest | CacheWriteRequest

/** What the person has written. It exists nowhere else, so a copy of it outlives a damaged file. */
export const writtenCollections: readonly string[] = [
  'drafts',
  'creation-drafts',
  'instruction-drafts',
  'store-drafts',
  'unfinished',
]

/** Holds a row when a damaged file has taken something of that with it, until the person has been told. */
export const lossCollection = 'lost-text'

export interface CacheFailure {
  readonly name: string
  readonly message: string
}

/**
 * The rows come as the text of a JSON list, which nobody reads on the way. A large collection comes in several answers:
 * `next` says that there is more.
 */
export type CacheAnswer =
  | { readonly ok: true; readonly rows: Uint8Array; readonly next?: string }
  | { readonly ok: false; readonly error: CacheFailure }

/** Between the core and the worker thread of one cache file. A `request` of null closes the worker. */
export type CacheWorkerMessage =
  | { readonly id: number; readonly request: unknown }
  | { readonly id: number; readonly value?: unknown; readonly error?: Error }

export const readCacheRows = (rows: Uint8Array): readonly CacheRow[] =>
  JSON.parse(new TextDecoder().decode(rows)) as CacheRow[]
