import { isApiStatus, isConflict } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

/** A text with the version of the record that it belongs to, or was written against. */
export interface VersionedText<Version> {
  readonly text: string
  readonly version: Version
}

export interface HeldTextOptions<Version> {
  /** As last read from the service. */
  readonly saved: () => VersionedText<Version> | undefined
  /** Reads it again; fails when that fails. */
  readonly refresh: () => Promise<unknown>
  /** Saves the text, unless the record has another version by now. */
  readonly write: (next: VersionedText<Version>) => Promise<unknown>
  /** Outlives the view. */
  readonly draft?: {
    get(): VersionedText<Version> | undefined
    set(next: VersionedText<Version> | null): Promise<void>
  }
}

export interface HeldTextState {
  /** What the person typed; null while that is nothing but the saved text. */
  readonly text: string | null
  readonly pending: boolean
  /** The last save succeeded, and nothing was typed since. */
  readonly saved: boolean
  readonly error: unknown
  /** Somebody else has saved another text meanwhile. */
  readonly isOutdated: boolean
}

export interface HeldText extends ReadableStore<HeldTextState> {
  setText(text: string): void
  save(): Promise<boolean>
  /** Gives up what was typed for the newest saved text. */
  discard(): Promise<void>
  /** To be told of a newly read text: one that says the same is no longer the person's own. */
  savedChanged(): void
}

/**
 * Holds what a person typed until the service has confirmed it, whatever is read meanwhile. The first key fixes the
 * version that the text is based on. When it is refused as outdated, the text stays, and the next save is based on what
 * the person can see beside it by then.
 */
export function createHeldText<Version>({ saved, refresh, write, draft }: HeldTextOptions<Version>): HeldText {
  let typed = draft?.get() ?? null
  /** A text that may be saved without an answer: sent from here, or from a view that was left meanwhile. */
  let sent = typed
  const store = createSnapshotStore<HeldTextState>({
    text: typed?.text ?? null,
    pending: false,
    saved: false,
    error: null,
    isOutdated: false,
  })
  const set = (change: Partial<HeldTextState>) => store.set({ ...store.getSnapshot(), ...change })

  /** A full disk keeps nobody from writing: the text is here, and is sent from here. */
  async function hold(next: VersionedText<Version> | null): Promise<void> {
    typed = next
    set({ text: next?.text ?? null })
    await draft?.set(next)
  }

  /** Of a text that was sent. What the person has written since in another view stays on the disk. */
  async function replace(old: VersionedText<Version>, next: VersionedText<Version> | null): Promise<void> {
    const stored = draft?.get()
    if (!draft || (stored?.text === old.text && stored.version === old.version)) return hold(next)
    typed = next
    set({ text: next?.text ?? null })
    // It goes on from the text that is saved now.
    const current = saved()
    if (next === null && current && stored?.version === old.version)
      await draft.set({ text: stored.text, version: current.version })
  }

  async function send(next: VersionedText<Version>): Promise<void> {
    const before = sent
    sent = next
    try {
      await write(next)
    } catch (error) {
      if (isApiStatus(error, 422)) throw error
      // The answer may have been lost, or somebody else was faster. Only the service knows.
      await refresh().catch(() => undefined)
      const current = saved()
      if (current?.text === next.text) return
      if (isConflict(error) && current) {
        const renewed = { text: next.text, version: current.version }
        await replace(next, renewed).catch(() => undefined)
        // Nobody else was faster: it is the person's own text of before, whose answer never came.
        if (current.text === before?.text) return send(renewed)
        set({ isOutdated: true })
      }
      throw error
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,

    setText(text) {
      const current = saved()
      const isBasedOnOwn = current !== undefined && current.text === sent?.text
      const version = isBasedOnOwn ? current.version : (typed?.version ?? current?.version)
      if (store.getSnapshot().pending || version === undefined) return
      set({ saved: false })
      const isTakenBack = text === current?.text
      if (isTakenBack) set({ isOutdated: false })
      hold(isTakenBack ? null : { text, version }).catch((error: unknown) => set({ error }))
    },

    async save() {
      const next = typed
      if (store.getSnapshot().pending || !next) return false
      set({ pending: true, error: null, saved: false })
      try {
        await send(next)
      } catch (error) {
        set({ pending: false, error })
        return false
      }
      sent = null
      await replace(typed ?? next, null).catch(() => undefined)
      set({ pending: false, saved: true, isOutdated: false })
      return true
    },

    async discard() {
      if (store.getSnapshot().pending) return
      set({ pending: true, error: null, saved: false })
      try {
        await refresh()
        await hold(null)
        set({ pending: false, isOutdated: false })
      } catch (error) {
        set({ pending: false, error })
      }
    },

    savedChanged() {
      const current = saved()
      if (store.getSnapshot().pending || !typed || typed.text !== current?.text) return
      // Shown before the service has taken it: another view still saves it.
      if (typed.version === current.version) return
      set({ isOutdated: false })
      hold(null).catch(() => undefined)
    },
  }
}
