import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useReducer,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { DocumentEditor, type DocumentEditorHandle } from '../editor/document-editor.tsx'
import type { DocumentAuthor } from './document-source.ts'
import type { DraftState, NewerVersion, SaveError } from './draft-saver.ts'
import { commentKeeperOf, type OpenDocument, openDocuments } from './open-documents.ts'
import { type LeaveDocument, useCloseGuard } from './use-close-guard.ts'
import { useThreads } from './use-threads.ts'
import { followVersions } from './version-poller.ts'

export interface DocumentFrameProps {
  document: OpenDocument
  readOnlyNote?: string
  agentMark?: ReactNode
  /** Says why the last reload failed. */
  reloadError: string | null
  isReloading: boolean
  onReload: () => void
  onClose: () => void
  /** Everything that would take the document away asks there first. */
  onGuard: (leave: LeaveDocument | null) => void
  onOpenLink: (address: string) => void
}

function statusOf({ isSaving, isPending, error }: DraftState, writer: DocumentAuthor | null): string {
  if (writer) return `${writer.name} is editing…`
  if (isSaving) return 'Saving…'
  if (!isPending) return 'Saved'
  return error ? 'Not saved' : 'Edited'
}

/** One document, saved while it is written, and kept up with what others write. */
export function DocumentFrame({ document, readOnlyNote, agentMark, onGuard, ...props }: DocumentFrameProps) {
  const { source, saver } = document
  const draft = useSyncExternalStore(saver.state.subscribe, saver.state.getSnapshot)
  const editor = useRef<DocumentEditorHandle | null>(null)
  const [markdown] = useState(saver.text)
  const [writer, setWriter] = useState<DocumentAuthor | null>(null)
  const isReplaying = useRef(false)
  const [, readAgain] = useReducer((count: number) => count + 1, 0)
  const { threads, comments, merge } = useThreads(source)
  const { isAsking, close, keepEditing, discard } = useCloseGuard(saver)
  const shownError = draft.error?.isStale && draft.newer ? null : draft.error
  /** The failure after which the person wants to reload. */
  const [abandoned, setAbandoned] = useState<SaveError | null>(null)
  const isReloadAsked = shownError !== null && shownError === abandoned

  async function write(markdown: string, author: DocumentAuthor): Promise<void> {
    isReplaying.current = true
    setWriter(author)
    try {
      await editor.current?.replay(markdown, author)
    } finally {
      isReplaying.current = false
      setWriter(null)
    }
  }
  async function replay(newer: NewerVersion): Promise<void> {
    if (!editor.current) return
    await write(newer.markdown, newer.author)
    saver.adopt(newer)
  }
  async function showTheirs(newer: NewerVersion): Promise<void> {
    saver.discard()
    // What is on its way already comes to an end first.
    await saver.save()
    saver.discard()
    await replay(newer)
  }

  const loss = draft.newer ? saver.joinedWith(draft.newer).lost : ''
  async function keepMine(newer: NewerVersion): Promise<void> {
    const { markdown, lost } = saver.joinedWith(newer)
    // The person has written on since, and would write over more than they have read.
    if (lost !== loss) return readAgain()
    // The caret is put back only where it is in use.
    editor.current?.focus()
    const isAlone = markdown === saver.text()
    // It is saved as a whole, however far it has been written into the editor.
    saver.follow(() => markdown)
    saver.keepMine()
    try {
      if (!isAlone) await write(markdown, newer.author)
    } finally {
      if (editor.current) saver.follow(editor.current.write)
    }
  }

  const follow = useEffectEvent(() =>
    followVersions({
      source,
      saver,
      isBusy: () => isReplaying.current || editor.current === null,
      replay,
      merge,
    }),
  )
  useEffect(() => follow(), [document])
  useEffect(() => openDocuments.show(document), [document])
  const guard = useEffectEvent(onGuard)
  useEffect(() => {
    guard(close)
    return () => guard(null)
  }, [close])

  const keepWriting = (decide: () => void) => {
    decide()
    editor.current?.focus()
  }
  const save = (event: KeyboardEvent) => {
    if (shortcutLetter(event) !== 'S' || !(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return
    event.preventDefault()
    // Also what was refused before.
    void saver.retry()
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col" onKeyDown={save}>
      <DocumentEditor
        markdown={markdown}
        author={source.viewerName}
        canEdit={source.canEdit}
        threads={threads}
        comments={comments}
        agentMark={agentMark}
        keptBy={commentKeeperOf(source)}
        onChange={saver.changed}
        onReady={(handle) => {
          editor.current = handle
          if (handle) saver.follow(handle.write)
        }}
        onOpenLink={props.onOpenLink}
        header={
          <header className="mb-3">
            <Text as="h1" className="text-ui-title leading-7 font-semibold tracking-ui-tight" breakWords>
              {source.title}
            </Text>
            {!source.canEdit && (
              <Text as="p" tone="muted">
                {readOnlyNote ?? 'This is an older version. Open the latest version to edit it.'}
              </Text>
            )}
          </header>
        }
        notice={
          <>
            {source.canEdit && <VisuallyHidden role="status">{statusOf(draft, writer)}</VisuallyHidden>}
            {isAsking && (
              <LossQuestion text="Close without saving?" onKeep={() => keepWriting(keepEditing)} onDiscard={discard} />
            )}
            {isReloadAsked && (
              <LossQuestion
                text="Reload without saving?"
                onKeep={() => keepWriting(() => setAbandoned(null))}
                onDiscard={() => {
                  setAbandoned(null)
                  props.onReload()
                }}
              />
            )}
            {shownError && !isAsking && !isReloadAsked && (
              <Notice isFailure text={props.reloadError ?? shownError.message}>
                {shownError.isStale ? (
                  <Button
                    variant="outline"
                    size="compact"
                    busy={props.isReloading}
                    onClick={() => setAbandoned(shownError)}
                  >
                    Reload
                  </Button>
                ) : (
                  <Button variant="outline" size="compact" busy={draft.isSaving} onClick={() => void saver.retry()}>
                    Retry
                  </Button>
                )}
              </Notice>
            )}
            {draft.newer && !writer && (
              <Notice
                text={`${draft.newer.author.name} changed this document while your edits were saving.`}
                detail={loss && `“Keep mine” replaces this:\n${loss}`}
              >
                <Button variant="outline" size="compact" onClick={() => void showTheirs(draft.newer!)}>
                  Discard mine and show theirs
                </Button>
                {/* After the first click it may be about more than the person has read. */}
                <Button
                  variant="quiet"
                  size="compact"
                  onClick={({ detail }) => void (detail < 2 && keepMine(draft.newer!))}
                >
                  Keep mine
                </Button>
              </Notice>
            )}
          </>
        }
        toolbarEnd={
          <Button variant="quiet" size="compact" onClick={() => close(props.onClose)}>
            Close document
          </Button>
        }
      />
    </div>
  )
}

function LossQuestion({ text, onKeep, onDiscard }: { text: string; onKeep: () => void; onDiscard: () => void }) {
  return (
    <Notice text={text}>
      <Button variant="outline" size="compact" autoFocus onClick={onKeep}>
        Keep editing
      </Button>
      <Button variant="danger" size="compact" onClick={onDiscard}>
        Discard
      </Button>
    </Notice>
  )
}

interface NoticeProps {
  text: string
  /** What it is about, word for word. */
  detail?: string
  isFailure?: boolean
  children: ReactNode
}

function Notice({ text, detail, isFailure = false, children }: NoticeProps) {
  return (
    <div
      role={isFailure ? 'alert' : 'group'}
      aria-label={isFailure ? undefined : text}
      className="flex flex-wrap items-center gap-x-3 gap-y-2 border-b border-line-soft px-4 py-2"
    >
      <Text as="p" tone={isFailure ? 'danger' : undefined} breakWords className="min-w-40 flex-1">
        {text}
      </Text>
      <span className="flex gap-2">{children}</span>
      {detail && (
        <Text
          as="p"
          size="sm"
          tone="muted"
          breakWords
          className="max-h-32 basis-full overflow-y-auto whitespace-pre-wrap"
        >
          {detail}
        </Text>
      )}
    </div>
  )
}
