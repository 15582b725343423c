import { isNetworkFailure } from '#bridge/wire.ts'
import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { type DocumentAuthor, DocSaveConflict, type DocumentVersion, type SavedVersion } from './document-source.ts'
import { type JoinedText, joinTexts } from './join-texts.ts'

export const draftSaveDebounceMs = 800

export interface SaveError {
  readonly message: string
  /** Only a reload helps. */
  readonly isStale: boolean
  /** The document was out of reach. It is over as soon as the service answers for it again. */
  readonly isUnreached: boolean
}

export interface DocumentText extends SavedVersion {
  readonly markdown: string
}

/** A text as it stands with the service. */
export interface ServedText extends DocumentText {
  /** What was published as this version, without anybody's draft. */
  readonly published: string
}

/** What somebody else wrote while the person was writing. */
export interface NewerVersion extends ServedText {
  readonly author: DocumentAuthor
  /** The service has a draft over it. */
  readonly isCovered: boolean
}

export interface DraftState {
  readonly isSaving: boolean
  /** Something is not with the service yet. */
  readonly isPending: boolean
  readonly error: SaveError | null
  readonly newer: NewerVersion | null
}

interface DraftSaverOptions {
  readonly start: DocumentVersion
  readonly save: (content: string, revision: number) => Promise<SavedVersion>
}

export interface DraftSaver {
  readonly state: ReadableStore<DraftState>
  /** What was saved or shown last. */
  baseline(): ServedText
  /** The last version that the person has seen; a save may have gone over newer ones. */
  seenVersion(): number
  /** Whether this was sent and never answered: it may stand with the service all the same. */
  mayHaveSaved(markdown: string): boolean
  /** The first text that was sent and not answered since the last one that was: after it, the service takes no other. */
  firstUnanswered(): string | undefined
  /** Everything that the person wrote. */
  text(): string
  /** From now on the text is read there. */
  follow(read: () => string): void
  changed(): void
  /** Settles when nothing more can be saved now. It never fails: the state tells. */
  save(): Promise<void>
  retry(): Promise<void>
  /** The document cannot be read any more, as when somebody has taken the access away. */
  lost(error: unknown): void
  offer(newer: NewerVersion): void
  /** The person's text with what the offer changed in other places. */
  joinedWith(newer: NewerVersion): JoinedText
  /** The person has read the offer, and has their own text saved over it. */
  keepMine(): void
  /** This version stands in the editor now. */
  adopt(version: ServedText & { readonly isCovered?: boolean }): void
  /** Forgets what the person wrote since the last save. */
  discard(): void
}

const isNewer = (a: SavedVersion, b: SavedVersion) =>
  a.version > b.version || (a.version === b.version && a.revision > b.revision)

/** Saves a draft a moment after the last letter, one save at a time. What could not be saved is never dropped. */
export function createDraftSaver({ start, save: send }: DraftSaverOptions): DraftSaver {
  const state = createSnapshotStore<DraftState>({ isSaving: false, isPending: false, error: null, newer: null })
  const change = (next: Partial<DraftState>) => state.set({ ...state.getSnapshot(), ...next })
  let baseline: DocumentText = { version: start.version, revision: start.revision, markdown: start.markdown }
  let seenVersion = start.version
  /** What others may have begun with: the last draft of the version that the person has seen, or that version. */
  let shared = { draft: start.markdown, published: start.published }
  let read = () => baseline.markdown
  const unanswered = new Set<string>()
  let isPending = false
  let isHalted = false
  let isDiscarded = false
  let running: Promise<void> | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  async function run(): Promise<void> {
    while (isPending && !isHalted) {
      isPending = false
      const markdown = read()
      const base = baseline
      if (markdown === base.markdown) {
        change({ error: null })
        continue
      }
      isDiscarded = false
      unanswered.add(markdown)
      change({ isSaving: true, isPending: true })
      try {
        const answer = await send(markdown, base.revision)
        baseline = { ...answer, markdown }
        unanswered.clear()
        if (answer.version === seenVersion) shared = { ...shared, draft: markdown }
        const { newer } = state.getSnapshot()
        // The draft may lie over a version that the person has never seen: the offer stands.
        const isOpen = newer && (newer.version > seenVersion || isNewer(newer, answer))
        change({ error: null, newer: isOpen ? newer : null })
      } catch (error) {
        const isStale = error instanceof DocSaveConflict
        // What the person has given up meanwhile does not come back.
        if (isDiscarded) continue
        isPending = true
        // Meanwhile the person has decided to keep their text, which now goes over the newer one.
        if (isStale && base !== baseline) continue
        isHalted = true
        const message = isStale
          ? 'Someone else edited this document. Copy your changes, then reload to see theirs.'
          : errorText(error, 'Your changes were not saved.')
        change({ error: { isStale, isUnreached: isNetworkFailure(error), message } })
      }
    }
    change({ isSaving: false, isPending })
  }

  function save(): Promise<void> {
    clearTimeout(timer)
    // Whoever keeps a copy of the text takes the next one.
    if (running) change({})
    running ??= run().finally(() => (running = null))
    return running
  }

  function changed(): void {
    isPending = true
    isHalted = false
    if (!state.getSnapshot().isPending) change({ isPending: true })
    clearTimeout(timer)
    timer = setTimeout(() => void save(), draftSaveDebounceMs)
  }

  return {
    state,
    baseline: () => ({ ...baseline, published: shared.published }),
    seenVersion: () => seenVersion,
    mayHaveSaved: (markdown) => unanswered.has(markdown),
    firstUnanswered: () => unanswered.values().next().value,
    text: () => read(),
    follow: (next) => void (read = next),
    changed,
    save,
    retry() {
      isHalted = false
      if (!isPending) change({ error: null })
      return save()
    },
    lost(error) {
      if (state.getSnapshot().error) return
      const message = errorText(error, 'This document is not available any more.')
      change({ error: { isStale: false, isUnreached: true, message } })
    },
    offer(newer) {
      const { newer: known } = state.getSnapshot()
      if (known?.version !== newer.version || known.markdown !== newer.markdown) change({ newer })
    },
    joinedWith: ({ markdown }) => joinTexts([shared.draft, shared.published], read(), markdown),
    keepMine() {
      const { newer } = state.getSnapshot()
      if (!newer) return
      seenVersion = Math.max(seenVersion, newer.version)
      shared = { draft: newer.markdown, published: newer.published }
      if (isNewer(newer, baseline)) {
        const { version, revision, markdown, isCovered } = newer
        baseline = { version, revision, markdown: isCovered ? baseline.markdown : markdown }
      }
      change({ newer: null, error: null })
      changed()
    },
    adopt({ version, revision, markdown, published, isCovered = false }) {
      seenVersion = version
      shared = { draft: markdown, published }
      change({ newer: null })
      unanswered.clear()
      if (isCovered || isNewer(baseline, { version, revision })) return changed()
      baseline = { version, revision, markdown }
      // What was refused over the text before may go over this one.
      if (isHalted) changed()
    },
    discard() {
      clearTimeout(timer)
      isPending = false
      isHalted = false
      isDiscarded = true
      change({ isPending: false, error: null, newer: null })
    },
  }
}
