import type { CachePersistence } from './types.ts'

/**
 * Remembers beyond the page that showing the stored view did not go well: it stands from the first reading of that view
 * until the view is on the screen, and from a crash on. Whoever finds it begins without what was stored.
 */
export interface CrashMark {
  isSet(): boolean
  viewBegins(): void
  viewStands(): void
  crashed(): void
  /** The page leaves in order. */
  pageLeaves(): void
}

const name = 'quillmar.view-crashed'

export function createCrashMark(storage: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>): CrashMark {
  const use = <T>(action: (kept: ReturnType<typeof storage>) => T): T | null => {
    try {
      return action(storage())
    } catch {
      // Without a storage every start trusts the stored view.
      return null
    }
  }
  const put = () => use((kept) => kept.setItem(name, '1'))
  const remove = () => use((kept) => kept.removeItem(name))
  let isSet = use((kept) => kept.getItem(name)) !== null
  let hasCrashed = false
  return {
    isSet: () => isSet,
    viewBegins: put,
    viewStands() {
      isSet = false
      hasCrashed = false
      remove()
    },
    crashed() {
      isSet = true
      hasCrashed = true
      put()
    },
    pageLeaves() {
      if (!hasCrashed) remove()
    },
  }
}

/** The file without what the service can send again, and without the last selection. Drafts stay. */
export function withoutView(stored: CachePersistence): CachePersistence {
  const emptied = new Map<string, Promise<void>>()
  return {
    ...stored,
    async load(collection, version, mode, ids) {
      const isView = mode === 'sync-present' || collection === 'selections' || collection === 'workspace-views'
      if (isView)
        await emptied.getOrInsertComputed(collection, () => stored.write(collection, version, { replace: true }))
      return stored.load(collection, version, mode, ids)
    },
  }
}
