import { BasicIndex, type Collection, createCollection } from '@tanstack/db'
import type { CacheMode } from '#shared/cache-protocol.ts'
import type { Reader } from '#shared/readers.ts'
import type { Me } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import { type LocalTable, localTables, schemaVersion } from './local-tables.ts'
import { localRowReaders } from './row-readers.ts'
import {
  applyChanges,
  byId,
  changesBetween,
  type RowChanges,
  storedChange,
  type SyncRun,
  writeRows,
} from './sync-run.ts'
import type * as Rows from './rows.ts'

export interface LocalRows<T extends Rows.Row> {
  readonly collection: Collection<T, string>
  /** Shows these of the stored rows; the others follow with `ready`. */
  open(ids: readonly string[]): Promise<void>
  /** Loads the stored rows if that has not been done, also after a failure. */
  ready(): Promise<void>
  /** Members that are left out keep their stored values. `isCurrent` is asked again after each wait. */
  save(row: Partial<T> & Rows.Row, isCurrent?: () => boolean): Promise<void>
  remove(...ids: readonly string[]): Promise<void>
  removeWhere(matches: (row: T) => boolean): Promise<void>
}

/** Rows from a collection carry members of the library, whose names begin with "$". */
function plainRow<T extends object>(row: T): T {
  return Object.fromEntries(Object.entries(row).filter(([name]) => !name.startsWith('$'))) as T
}

/** By row, what changes it again. */
type RefusedChanges = Map<string, () => Promise<void>>

/**
 * Rows that only this page writes. A change shows at once; one that cannot be stored is taken back, unless it
 * `keepsUnstored` rows for as long as the page is there. What was `refused` to these is tried again behind the next
 * change that succeeds, in whichever table: once there is room, nobody may touch them again before the page goes.
 */
function createLocalRows<T extends Rows.Row>(
  { persistence, isDisposed, onDispose }: CacheContext,
  id: string,
  mode: CacheMode,
  readRow: Reader<T>,
  keepsUnstored: boolean,
  refused: RefusedChanges,
): LocalRows<T> {
  let run: SyncRun<T> | undefined
  let shown = new Map<string, T>()
  let stored: Map<string, T> = new Map()
  /** Some rows are shown, and the others not yet asked for. */
  let isPartial = false

  async function readStored(ids?: readonly string[]): Promise<ReadonlyMap<string, T>> {
    const rows = (await persistence?.load(id, schemaVersion, mode, ids)) ?? []
    return byId(rows.map((row) => readRow(row)).filter((row) => row !== undefined))
  }

  const show = (changes: RowChanges<T>) => {
    if (!run) return
    applyChanges(shown, changes)
    writeRows(run, changes)
  }

  async function load(current: SyncRun<T>): Promise<void> {
    try {
      const rows = await readStored()
      if (run !== current) return
      // Rows that were opened before stay the same to whoever compares them.
      stored = new Map([...rows, ...shown])
      show(changesBetween(shown, stored))
      current.markReady()
    } catch (error) {
      if (run === current) current.fail(error)
    }
  }

  const collection = createCollection<T, string>({
    id,
    getKey: (row) => row.id,
    gcTime: 0,
    autoIndex: 'eager',
    defaultIndexType: BasicIndex,
    sync: {
      rowUpdateMode: 'full',
      sync(parameters) {
        if (isDisposed()) return parameters.markReady()
        run = parameters
        shown = new Map()
        if (!isPartial) void load(parameters)
        return () => {
          if (run === parameters) run = undefined
        }
      },
    },
  })
  onDispose(() => collection.cleanup({ dependents: true }))

  async function change(changes: RowChanges<T>): Promise<void> {
    show(changes)
    for (const key of changes.keys()) refused.delete(`${id}/${key}`)
    try {
      await persistence?.write(id, schemaVersion, storedChange(changes))
      applyChanges(stored, changes)
    } catch (error) {
      // A newer change of the same row stays.
      const current = [...changes].filter(([key, row]) => shown.get(key) === row)
      const takenBack = current.filter(([, row]) => !(row && keepsUnstored))
      show(new Map(takenBack.map(([key]) => [key, stored.get(key)])))
      if (keepsUnstored)
        for (const [key, row] of current) refused.set(`${id}/${key}`, () => change(new Map([[key, row]])))
      throw error
    }
    const waiting = isDisposed() ? [] : [...refused.values()]
    refused.clear()
    for (const again of waiting) again().catch(() => undefined)
  }

  async function ready(): Promise<void> {
    if (collection.status === 'error') return collection.reload()
    if (isPartial && run) void load(run)
    isPartial = false
    await collection.preload()
  }

  async function removeWhere(matches: (row: T) => boolean): Promise<void> {
    if (!isDisposed() && !collection.isReady()) await ready()
    if (isDisposed()) return
    const found = [...shown.values()].filter(matches)
    if (found.length > 0) await change(new Map(found.map((row) => [row.id, undefined])))
  }

  /** Whether a save of these members would change nothing, here or on disk. */
  const isStored = (row: Partial<T> & Rows.Row) =>
    [shown, stored].every((rows) => {
      const known = rows.get(row.id)
      return known && Object.entries(row).every(([name, value]) => known[name as keyof T] === value)
    })

  return {
    collection,
    ready,
    async open(ids) {
      isPartial ||= !run
      collection.startSyncImmediate()
      const current = run
      // What cannot be read here fails again in `ready`, which reports it.
      const rows = await readStored(ids).catch(() => new Map<string, T>())
      if (run === current && !collection.isReady()) show(rows)
    },
    removeWhere,
    remove: (...ids) => removeWhere((row) => ids.includes(row.id)),
    async save(row, isCurrent = () => true) {
      // Without a wait where none is needed: the row shows before the caller goes on.
      if (!isDisposed() && isCurrent() && !collection.isReady()) await ready()
      if (isDisposed() || !isCurrent() || isStored(row)) return
      await change(new Map([[row.id, { ...shown.get(row.id), ...plainRow(row) } as T]]))
    },
  }
}

interface LocalRowTypes extends Record<LocalTable, Rows.Row> {
  pages: Rows.PageRow
  conversations: Rows.ConversationRow
  accounts: Rows.ValueRow<Me>
  selections: Rows.SelectionRow
  drafts: Rows.DraftRecord
  activity: Rows.ActivityRow
  preferences: Rows.PreferencesRow
  creationDrafts: Rows.CreationDraftRow
  workspaces: Rows.WorkspaceViewRow
  activityThreads: Rows.ActivityThreadsRow
  activityPullRequests: Rows.ActivityPullRequestsRow
  computeViews: Rows.ComputeViewRow
  instructionsDrafts: Rows.InstructionsDraftRow
  storeDrafts: Rows.ValueRow<unknown>
  unfinished: Rows.UnfinishedRow
  panelWidths: Rows.PanelWidthsRow
  browserRecents: Rows.BrowserRecentsRow
  remoteBrowserTabs: Rows.RemoteBrowserTabsRow
  avatarKeys: Rows.AvatarKeyRow
}

export type LocalCollections = { readonly [Name in keyof LocalRowTypes]: LocalRows<LocalRowTypes[Name]> }

/** What the person has written must not vanish because the disk is full. */
const writtenTables: ReadonlySet<string> = new Set<LocalTable>([
  'drafts',
  'creationDrafts',
  'instructionsDrafts',
  'unfinished',
])

export function createLocalCollections(context: CacheContext): LocalCollections {
  const refused: RefusedChanges = new Map()
  const make = <Name extends LocalTable>(name: Name) => {
    const [id, mode] = localTables[name]
    const readRow = localRowReaders[name] as Reader<Rows.Row>
    return [name, createLocalRows(context, id, mode, readRow, writtenTables.has(name), refused)]
  }
  return Object.fromEntries((Object.keys(localTables) as LocalTable[]).map(make)) as LocalCollections
}
