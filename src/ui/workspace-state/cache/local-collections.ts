import { BasicIndex, type Collection, createCollection } from '@tanstack/db'
import type { CacheMode } from '#shared/cache-protocol.ts'
import type { Me } from '#ui/api/records.ts'
import type { CacheContext } from './context.ts'
import { applyChanges, byId, type RowChanges, storedChange, type SyncRun, writeRows } from './sync-run.ts'
import type * as Rows from './types.ts'

const schemaVersion = 1

export interface LocalRows<T extends Rows.Row> {
  readonly collection: Collection<T, string>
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

/** Rows that only this page writes. A change shows at once; one that cannot be stored is taken back. */
function createLocalRows<T extends Rows.Row>(
  { persistence, isDisposed, onDispose }: CacheContext,
  id: string,
  mode: CacheMode,
): LocalRows<T> {
  let run: SyncRun<T> | undefined
  let shown = new Map<string, T>()
  let stored = new Map<string, T>()

  const show = (changes: RowChanges<T>) => {
    if (!run) return
    applyChanges(shown, changes)
    writeRows(run, changes)
  }

  async function load(current: SyncRun<T>): Promise<void> {
    try {
      const rows = ((await persistence?.load(id, schemaVersion, mode)) ?? []) as readonly T[]
      if (run !== current) return
      stored = byId(rows)
      shown = new Map()
      show(stored)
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
        void load(parameters)
        return () => {
          if (run === parameters) run = undefined
        }
      },
    },
  })
  onDispose(() => collection.cleanup({ dependents: true }))

  async function change(changes: RowChanges<T>): Promise<void> {
    show(changes)
    try {
      await persistence?.write(id, schemaVersion, storedChange(changes))
      applyChanges(stored, changes)
    } catch (error) {
      // A newer change of the same row stays.
      const refused = [...changes].filter(([key, row]) => shown.get(key) === row)
      show(new Map(refused.map(([key]) => [key, stored.get(key)])))
      throw error
    }
  }

  const ready = () => (collection.status === 'error' ? collection.reload() : collection.preload())

  async function removeWhere(matches: (row: T) => boolean): Promise<void> {
    if (!isDisposed() && !collection.isReady()) await ready()
    if (isDisposed()) return
    const found = [...shown.values()].filter(matches)
    if (found.length > 0) await change(new Map(found.map((row) => [row.id, undefined])))
  }

  return {
    collection,
    ready,
    removeWhere,
    remove: (...ids) => removeWhere((row) => ids.includes(row.id)),
    async save(row, isCurrent = () => true) {
      // Without a wait where none is needed: the row shows before the caller goes on.
      if (!isDisposed() && isCurrent() && !collection.isReady()) await ready()
      if (isDisposed() || !isCurrent()) return
      await change(new Map([[row.id, { ...shown.get(row.id), ...plainRow(row) } as T]]))
    },
  }
}

interface ComputeViewRow extends Rows.Row {
  readonly creation?: object | null
  readonly choices?: object | null
}

interface AvatarKeyRow extends Rows.Row {
  readonly agentId: string
}

interface LocalRowTypes {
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
  computeViews: ComputeViewRow
  instructionsDrafts: Rows.InstructionsDraftRow
  storeDrafts: Rows.ValueRow<unknown>
  panelWidths: Rows.PanelWidthsRow
  browserRecents: Rows.BrowserRecentsRow
  remoteBrowserTabs: Rows.RemoteBrowserTabsRow
  avatarKeys: AvatarKeyRow
}

/** The ids are those of the cache file. Only what the service can send again may be dropped with an old schema. */
const localCollections: { readonly [Name in keyof LocalRowTypes]: readonly [id: string, mode: CacheMode] } = {
  pages: ['pages', 'sync-present'],
  conversations: ['conversations', 'sync-present'],
  accounts: ['accounts', 'sync-present'],
  selections: ['selections', 'sync-absent'],
  drafts: ['drafts', 'sync-absent'],
  activity: ['activity', 'sync-absent'],
  preferences: ['preferences', 'sync-absent'],
  creationDrafts: ['creation-drafts', 'sync-absent'],
  workspaces: ['workspace-views', 'sync-absent'],
  activityThreads: ['activity-threads', 'sync-present'],
  activityPullRequests: ['activity-pull-requests', 'sync-present'],
  computeViews: ['compute-views', 'sync-absent'],
  instructionsDrafts: ['instruction-drafts', 'sync-absent'],
  storeDrafts: ['store-drafts', 'sync-absent'],
  panelWidths: ['panel-widths', 'sync-absent'],
  browserRecents: ['browser-recents', 'sync-absent'],
  remoteBrowserTabs: ['remote-browser-tabs', 'sync-absent'],
  avatarKeys: ['avatar-keys', 'sync-absent'],
}

export type LocalCollections = { readonly [Name in keyof LocalRowTypes]: LocalRows<LocalRowTypes[Name]> }

export function createLocalCollections(context: CacheContext): LocalCollections {
  const made = Object.entries(localCollections).map(([name, [id, mode]]) => [name, createLocalRows(context, id, mode)])
  return Object.fromEntries(made) as LocalCollections
}
