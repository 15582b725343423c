import { errorText, type FieldErrors, isConflict, TavApiError } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { mergeById } from '#ui/state/api/merge-by-id.ts'
import type { RepositoriesValue, RepositoryChoice } from '#ui/state/api/records.ts'

export interface RepositoryState {
  readonly data: RepositoriesValue | null
  /** The repositories as they are to be. */
  readonly draft: RepositoriesValue['work_repositories']
  /** Every choice that was seen so far, for the names of what is granted. */
  readonly choices: readonly RepositoryChoice[]
  /** Those of the last search. */
  readonly results: readonly RepositoryChoice[]
  readonly loading: boolean
  readonly pending: boolean
  /** False while only the stored record of an earlier time is shown. */
  readonly fresh: boolean
  readonly dirty: boolean
  readonly saved: boolean
  readonly error: string | null
  readonly fieldErrors: FieldErrors | null
}

export interface RepositoryControlOptions {
  readonly read: (search: string, signal: AbortSignal) => Promise<RepositoriesValue>
  readonly save: (
    body: Pick<RepositoriesValue, 'work_repositories'> & { readonly expected_version: RepositoriesValue['version'] },
  ) => Promise<RepositoriesValue>
  /** What was read at an earlier time. */
  readonly stored?: () => Promise<RepositoriesValue | undefined>
}

export interface RepositoryControl extends ReadableStore<RepositoryState> {
  resume(): Promise<void>
  /** Takes the saved state, and gives up what was not saved. */
  reload(): Promise<void>
  search(search: string): Promise<void>
  change(draft: RepositoryState['draft']): void
  save(): Promise<void>
  dispose(): void
}

const quietState = { error: null, fieldErrors: null, saved: false }

export function createRepositoryControl({ read, save, stored }: RepositoryControlOptions): RepositoryControl {
  const store = createSnapshotStore<RepositoryState>({
    data: null,
    draft: [],
    choices: [],
    results: [],
    loading: false,
    pending: false,
    fresh: false,
    dirty: false,
    ...quietState,
  })
  const set = (change: Partial<RepositoryState>) => store.set({ ...store.getSnapshot(), ...change })
  let reading = new AbortController()
  /** The change whose answer is awaited. */
  let awaited: symbol | null = null
  let isDisposed = false
  let lastSearch = ''
  let queuedSearch: string | null = null

  const takeWhole = (data: RepositoriesValue, fresh: boolean) =>
    set({
      data,
      draft: data.work_repositories,
      choices: mergeById(store.getSnapshot().choices, data.repository_choices),
      results: data.repository_choices,
      fresh,
      dirty: false,
    })

  /** Only what a search is asked for: with another version, the next save would undo somebody else's change. */
  function takeResults(found: RepositoriesValue, data: RepositoriesValue): void {
    const { can_manage, repository_choices, repository_choices_truncated, repository_choices_error } = found
    const { repository_choices_truncated: _, repository_choices_error: __, ...kept } = data
    set({
      data: {
        ...kept,
        can_manage,
        ...(repository_choices_truncated && { repository_choices_truncated }),
        ...(repository_choices_error !== undefined && { repository_choices_error }),
        environments: { ...data.environments, ...found.environments },
      },
      choices: mergeById(store.getSnapshot().choices, repository_choices),
      results: repository_choices,
    })
  }

  async function load(search: string, replace: boolean, quiet = false): Promise<void> {
    if (isDisposed || store.getSnapshot().pending) return
    lastSearch = search
    reading.abort()
    const { signal } = (reading = new AbortController())
    set({ loading: true, ...(!quiet && quietState) })
    try {
      if (!store.getSnapshot().data) {
        const earlier = await stored?.().catch(() => undefined)
        if (signal.aborted) return
        if (earlier) takeWhole(earlier, false)
      }
      const found = await read(search, signal)
      if (signal.aborted) return
      const { data, fresh } = store.getSnapshot()
      if (replace || !data || !fresh) takeWhole(found, true)
      else takeResults(found, data)
    } catch (error) {
      if (!signal.aborted && !quiet) set({ error: errorText(error, 'Could not load repository access.') })
    }
    if (!signal.aborted) set({ loading: false })
  }

  const isEditable = ({ data, fresh, pending, loading }: RepositoryState) =>
    !isDisposed && !pending && !loading && fresh && data?.can_manage === true

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,

    resume() {
      isDisposed = false
      return load(lastSearch, !store.getSnapshot().dirty)
    },
    dispose() {
      isDisposed = true
      queuedSearch = null
      reading.abort()
      awaited = null
      set({ loading: false, pending: false })
    },
    reload: () => load(lastSearch, true),

    async search(search) {
      if (store.getSnapshot().pending) queuedSearch = search
      else await load(search, false)
    },

    change(draft) {
      if (isEditable(store.getSnapshot())) set({ draft, dirty: true, ...quietState })
    },

    async save() {
      const { data, draft, dirty } = store.getSnapshot()
      if (!dirty || !data || !isEditable(store.getSnapshot())) return
      const change = (awaited = Symbol('change'))
      set({ pending: true, ...quietState })
      let hasFailed = false
      try {
        const answer = await save({ expected_version: data.version, work_repositories: draft })
        if (awaited !== change) return
        const { results } = store.getSnapshot()
        takeWhole(answer, true)
        // The answer knows nothing of the search.
        set({ saved: true, results })
      } catch (error) {
        if (awaited !== change) return
        hasFailed = true
        set({
          fieldErrors: error instanceof TavApiError ? error.errors : null,
          error: isConflict(error)
            ? 'Repository access changed elsewhere. Your edits are preserved. Reload saved access before trying again.'
            : errorText(error, 'Could not save repository access.'),
        })
      }
      set({ pending: false })
      const search = queuedSearch
      queuedSearch = null
      if (search !== null) await load(search, false, hasFailed)
    },
  }
}
