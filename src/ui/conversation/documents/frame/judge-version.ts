import type { DocumentVersion } from './document-source.ts'
import type { DraftSaver, NewerVersion } from './draft-saver.ts'

export type Verdict =
  | { readonly action: 'ignore' }
  /** The text is the same; only its numbers are new. */
  | { readonly action: 'adopt' }
  | { readonly action: 'replay' | 'offer'; readonly newer: NewerVersion }

/** What to do with the text that the service has now. */
export function judgeVersion(
  found: DocumentVersion,
  saver: Pick<DraftSaver, 'state' | 'baseline' | 'seenVersion' | 'mayHaveSaved'>,
): Verdict {
  const [baseline, seenVersion] = [saver.baseline(), saver.seenVersion()]
  const { isPending } = saver.state.getSnapshot()
  const { version, revision, markdown, author, published, publisher } = found
  const isNewVersion = version > seenVersion
  const isNewRevision = version === baseline.version && revision > baseline.revision
  if (!isNewVersion && !isNewRevision) return { action: 'ignore' }
  // A draft that was begun on an older version goes over a newer one without a word.
  const isOverwritten = isNewVersion && version <= baseline.version
  if (!isOverwritten && (markdown === baseline.markdown || saver.mayHaveSaved(markdown))) return { action: 'adopt' }
  if (!isPending && !isOverwritten) {
    return { action: 'replay', newer: { version, revision, markdown, published, author, isCovered: false } }
  }
  if (!isPending && published === baseline.markdown) return { action: 'adopt' }
  // The draft there may be the person's own, so theirs is what was published.
  const newer = isNewVersion
    ? { version, revision, markdown: published, published, author: publisher, isCovered: markdown !== published }
    : { version, revision, markdown, published, author, isCovered: false }
  return { action: 'offer', newer }
}
