import { number, recordOf, text } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { keepBeyondWindow } from '#ui/base/common/kept-state.ts'
import { createDraftSaver, type DraftSaver, type ServedText } from './draft-saver.ts'
import type { DocumentSource } from './document-source.ts'
import { createWindowGuard } from './guard-window.ts'

/** A document with what the person wrote in it. */
export interface OpenDocument {
  /** Another one after every reload. */
  readonly key: string
  readonly source: DocumentSource
  readonly saver: DraftSaver
}

/**
 * The open document of each place: an agent's conversation. One whose text could not be saved stays open when the
 * person goes elsewhere, and is there again when they come back.
 */
export interface OpenDocuments extends ReadableStore<ReadonlyMap<string, OpenDocument>> {
  open(place: string, source: DocumentSource): void
  close(document: OpenDocument): void
  /** While the person sees it. Returns the function to call when they do no more: it closes what is saved. */
  show(document: OpenDocument): () => void
  /** Again with what the service has now. */
  reload(document: OpenDocument, source: DocumentSource): void
}

export const isUnsaved = ({ saver }: OpenDocument): boolean => saver.state.getSnapshot().isPending

/** What the person wrote and the service may not have, with the text over which they wrote it. */
const readUnsaved = recordOf<{ readonly text: string; readonly start: ServedText; readonly sent?: string }>(
  { text, start: recordOf<ServedText>({ version: number, revision: number, markdown: text, published: text }, {}) },
  { sent: text },
)

/** Most saves are over sooner. A copy of a long text would hold up whoever writes on. */
const keepAfterMs = 500

/** Keeps text beyond the window while its save fails or is not answered, and goes on with what was left of that. */
function openSaver({ start, kept, saveDraft: save }: DocumentSource): DraftSaver {
  const left = readUnsaved(kept?.get('text'))
  // A save that was never answered may have arrived after all.
  const isOwn = start.markdown === left?.text || start.markdown === left?.sent
  const begun = isOwn ? start : { ...start, ...left?.start }
  const saver = createDraftSaver({ start: begun, save })
  const keep = () => kept?.set('text', { text: saver.text(), start: saver.baseline(), sent: saver.firstUnanswered() })
  let timer: ReturnType<typeof setTimeout> | undefined
  saver.state.subscribe(() => {
    const { isPending, isSaving, error } = saver.state.getSnapshot()
    clearTimeout(timer)
    if (!isPending) kept?.delete('text')
    else if (isSaving || error) timer = setTimeout(keep, keepAfterMs)
  })
  if (left) {
    saver.follow(() => left.text)
    saver.changed()
  }
  return saver
}

export function createOpenDocuments(): OpenDocuments {
  const store = createSnapshotStore<ReadonlyMap<string, OpenDocument>>(new Map())
  const shown = new Set<OpenDocument>()
  const guard = createWindowGuard(() => [...store.getSnapshot().values()].filter(isUnsaved).map(({ saver }) => saver))
  store.subscribe(guard.update)
  const create = (source: DocumentSource): OpenDocument => {
    const saver = openSaver(source)
    saver.state.subscribe(guard.update)
    return { key: crypto.randomUUID(), source, saver }
  }
  const change = (edit: (documents: Map<string, OpenDocument>) => void) => {
    const documents = new Map(store.getSnapshot())
    edit(documents)
    store.set(documents)
  }
  const close = (document: OpenDocument) =>
    change((documents) => {
      for (const [place, each] of documents) if (each === document) documents.delete(place)
    })

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    open: (place, source) =>
      change((documents) => {
        const left = [...documents].find(([, each]) => each.source.id === source.id && isUnsaved(each))
        if (left) {
          documents.delete(left[0])
          // Whatever kept it from being saved may be over, such as the end of a sign-in.
          void left[1].saver.retry()
        }
        const before = documents.get(place)
        if (before && isUnsaved(before)) documents.set(before.source.id, before)
        documents.set(place, left?.[1] ?? create(source))
      }),
    close,
    show(document) {
      shown.add(document)
      return () => {
        shown.delete(document)
        void document.saver.save().then(() => {
          if (!isUnsaved(document) && !shown.has(document)) close(document)
        })
      }
    },
    reload(document, source) {
      document.saver.discard()
      change((documents) => {
        for (const [place, each] of documents) if (each === document) documents.set(place, create(source))
      })
    },
  }
}

export const openDocuments = createOpenDocuments()

const commentKeepers = new Map<string, object>()

/** The same whenever the person opens this document. */
export const commentKeeperOf = ({ id, kept }: DocumentSource): object =>
  commentKeepers.getOrInsertComputed(id, () => {
    const keeper = {}
    if (kept) keepBeyondWindow(keeper, kept)
    return keeper
  })
