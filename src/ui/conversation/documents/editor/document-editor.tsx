import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { rememberCaret } from '../replay/caret-place.ts'
import { type CursorPosition, replayAgentEdit } from '../replay/replay-agent-edit.ts'
import { AgentCursor } from './agent-cursor.tsx'
import type { CommentKeeper } from './comment-cards.tsx'
import type { DocumentMode } from './document-modes.ts'
import { cardsOf, type CommentDraft, DocumentRail } from './document-rail.tsx'
import { createDocumentSurface, type DocumentSurface } from './document-surface.ts'
import type { CommentActions, CommentThread } from './threads.ts'
import { DocumentToolbar } from './toolbar.tsx'
import './document-styles.css'

export interface DocumentEditorHandle {
  /** The text as it is now. */
  write(): string
  /** The person goes on writing where they were. */
  focus(): void
  /** Shows the new text as if the agent typed it. Settles when the text stands. */
  replay(markdown: string, cursor: { readonly name: string; readonly kind: 'agent' | 'person' }): Promise<void>
}

export interface DocumentEditorProps {
  /** Only the first ones of these three count. */
  markdown: string
  /** The name that the person's suggestions carry. */
  author: string
  onChange: () => void
  canEdit?: boolean
  defaultMode?: DocumentMode
  threads?: readonly CommentThread[]
  comments?: CommentActions | undefined
  header?: ReactNode
  bar?: ReactNode
  notice?: ReactNode
  toolbarEnd?: ReactNode
  toolbarClassName?: string
  placeholder?: string
  agentMark?: ReactNode
  keptBy?: CommentKeeper
  onReady: (handle: DocumentEditorHandle | null) => void
  onOpenLink: (address: string) => void
}

const freshDuration = 2400
/** From here on only what can be seen is laid out. */
const longText = 30_000
const allModes: readonly DocumentMode[] = ['editing', 'suggesting', 'viewing']
const onlyViewing = allModes.slice(2)
const noThreads: readonly CommentThread[] = []

interface Replay {
  readonly name: string
  readonly position: CursorPosition | null
}

/** Shows what the agent has changed, and what of it is new. */
function useReplay(surface: DocumentSurface) {
  const [replay, setReplay] = useState<Replay | null>(null)
  const [run] = useState(() => new AbortController())
  const timers = useRef<ReturnType<typeof setTimeout>[]>([])
  useEffect(() => {
    const started = timers.current
    return () => {
      run.abort()
      for (const timer of started) clearTimeout(timer)
    }
  }, [run])

  const showFresh = (indices: readonly number[]) => {
    const blocks = surface.editor.getRootElement()?.children
    const fresh = indices.flatMap((index) => blocks?.[index] ?? [])
    for (const block of fresh) block.setAttribute('data-agent-fresh', '')
    timers.current.push(
      setTimeout(() => {
        for (const block of fresh) block.removeAttribute('data-agent-fresh')
      }, freshDuration),
    )
  }

  const start: DocumentEditorHandle['replay'] = async (markdown, { name }) => {
    const isInstant = matchMedia('(prefers-reduced-motion: reduce)').matches
    const restoreCaret = rememberCaret(surface.editor)
    surface.setLocked(true)
    setReplay({ name, position: null })
    try {
      const changed = await replayAgentEdit({
        editor: surface.editor,
        text: surface.text,
        markdown,
        signal: run.signal,
        isInstant,
        onCursor: (position) => setReplay({ name, position }),
      })
      showFresh(changed)
    } catch (error) {
      if (!run.signal.aborted) throw error
    } finally {
      // One step back would else drop what the agent wrote.
      surface.clearHistory()
      setReplay(null)
      surface.setLocked(false)
      restoreCaret()
    }
  }
  return { replay, start }
}

export function DocumentEditor(props: DocumentEditorProps) {
  const [surface] = useState(() => createDocumentSurface(props))
  useEffect(() => () => surface.close(), [surface])
  const { canEdit = true, defaultMode = 'editing', threads = noThreads, comments, placeholder } = props
  const state = useSyncExternalStore(surface.state.subscribe, surface.state.getSnapshot)
  const modes = canEdit ? allModes : onlyViewing
  const [chosenMode, setMode] = useState(defaultMode)
  const mode = canEdit ? chosenMode : 'viewing'
  const [begun, setDraft] = useKeptState<CommentDraft | null>(props.keptBy, 'draft', () => null)
  // It may have been sent when nobody was here to hear of it.
  const draft = threads.some(({ id }) => id === begun?.id) ? null : begun
  const [chosenCard, setChosenCard] = useState<string | null>(null)
  const [lastAround, setLastAround] = useState(state.around)
  const { replay, start } = useReplay(surface)
  const isLong = props.markdown.length > longText

  const { suggestions, anchors } = state
  const cards = useMemo(() => cardsOf({ suggestions, anchors, threads, draft }), [suggestions, anchors, threads, draft])
  if (state.around !== lastAround) {
    setLastAround(state.around)
    const card = state.around.find((id) => cards.items.some((item) => item.id === id))
    if (card !== undefined) setChosenCard(card)
  }

  const startReplay = useEffectEvent(start)
  const reportReady = useEffectEvent(props.onReady)
  useEffect(() => {
    if (!state.isReady) return undefined
    reportReady({
      write: surface.text.write,
      focus: () => surface.editor.focus(),
      replay: (markdown, cursor) => startReplay(markdown, cursor),
    })
    return () => reportReady(null)
  }, [surface, state.isReady])
  useEffect(() => {
    surface.setMode(mode)
  }, [surface, mode])

  const canComment = canEdit && comments !== undefined && !replay
  const frame = useRef<HTMLDivElement>(null)
  const startComment = useCallback(() => {
    if (!canComment) return
    // The one that was begun comes first.
    if (draft) return frame.current?.querySelector<HTMLElement>(`[data-card="${draft.id}"] textarea`)?.focus()
    const added = surface.addComment()
    if (!added) return
    setDraft(added)
    setChosenCard(added.id)
  }, [surface, canComment, draft, setDraft])
  const closeDraft = useCallback(() => setDraft(null), [setDraft])
  const handleKey = (event: KeyboardEvent) => {
    if (shortcutLetter(event) === 'M' && event.altKey && (event.ctrlKey || event.metaKey)) {
      event.preventDefault()
      startComment()
    }
  }
  const openLink = (event: MouseEvent) => {
    const link = (event.target as Element).closest('a')
    if (!link) return
    event.preventDefault()
    if (mode === 'viewing' || event.ctrlKey || event.metaKey) props.onOpenLink(link.href)
  }

  const canSettle = canEdit && mode !== 'viewing' && !replay
  const hasRail = cards.items.length > 0 || cards.detached.length > 0

  return (
    <div ref={frame} className="doc-frame @container/document flex min-h-0 flex-1 flex-col" onKeyDown={handleKey}>
      {props.bar}
      <DocumentToolbar
        surface={surface}
        state={state.controls}
        mode={mode}
        modes={modes}
        onMode={setMode}
        onComment={canComment ? startComment : undefined}
        disabled={!state.isReady || replay !== null}
        end={props.toolbarEnd}
        className={props.toolbarClassName}
      />
      {props.notice}
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain [scrollbar-gutter:stable]">
        <div
          className={mergeClassNames(
            'grid gap-6 px-4 pt-4 pb-16 @min-[40rem]/document:ps-10',
            hasRail && '@min-[40rem]/document:grid-cols-[minmax(0,1fr)_17rem]',
          )}
        >
          <div className="min-w-0">
            {props.header}
            {/* A click on a link that is text would leave the page. */}
            <div className="relative" onClickCapture={openLink}>
              <div
                ref={surface.attach}
                data-long={isLong || undefined}
                role="textbox"
                aria-multiline
                aria-label="Document"
                aria-readonly={mode === 'viewing'}
                tabIndex={0}
                dir="auto"
                spellCheck
              />
              {state.isEmpty && (
                <Text aria-hidden tone="subtle" className="pointer-events-none absolute top-0 text-ui-body">
                  {placeholder ?? 'Start writing…'}
                </Text>
              )}
              {replay && <AgentCursor {...replay} />}
            </div>
          </div>
          {hasRail && (
            <DocumentRail
              surface={surface}
              suggestions={state.suggestions}
              cards={cards}
              activeId={chosenCard}
              onChoose={setChosenCard}
              canSettle={canSettle}
              comments={canEdit ? comments : undefined}
              agentMark={props.agentMark}
              keptBy={props.keptBy}
              onDraftClosed={closeDraft}
            />
          )}
        </div>
      </div>
    </div>
  )
}
