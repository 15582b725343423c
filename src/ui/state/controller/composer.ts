import { errorText } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { conversationKey, readConversationKey } from '#shared/keys.ts'
import { type Attachment, isAttachmentDraft } from '../api/attachments.ts'
import type { DraftRecord } from '../cache/rows.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type { PendingInput } from '../delivery/types.ts'
import { saveQuietly } from './local-save.ts'
import type { ControllerState } from './state.ts'
import type { ComposerValues, WorkspaceController } from './types.ts'

export const draftFailure = 'Draft could not be saved locally.'

/** Puts a message that was not sent back, ahead of what the person has written since. */
export function mergeIntoComposer(
  input: PendingInput,
  composer: Pick<ComposerValues, 'text' | 'attachments'>,
): Pick<ComposerValues, 'text' | 'attachments'> {
  return {
    text: joinParagraphs([input.composerText ?? input.text, composer.text]),
    attachments: [...(input.attachments ?? []), ...composer.attachments],
  }
}

/** While a message waits to be confirmed, or the agent to be read, there is nothing to write into. */
export function isComposerLocked({ deliveringKey, held, getSnapshot }: ControllerState): boolean {
  return deliveringKey === null && (held !== null || getSnapshot().pending)
}

export function currentDraft({ agentId, held, accepted, getSnapshot }: ControllerState): DraftRecord | null {
  if (agentId === null) return null
  const { conversationId, text, attachments, modelPolicy, speed } = getSnapshot()
  return {
    id: conversationKey(agentId, conversationId),
    agentId,
    conversationId,
    text,
    attachments,
    modelPolicy,
    speed,
    operation: held,
    receipt: accepted?.receipt ?? null,
    acceptedAt: accepted?.at ?? null,
  }
}

/** The draft with which a conversation opens. */
export const knownDraft = ({ unjoinedDrafts, cache }: ControllerState, id: string): DraftRecord | undefined =>
  unjoinedDrafts ? unjoinedDrafts.get(id) : cache?.getDraft(id)

const isEmptyDraft = ({ text, attachments, operation }: DraftRecord): boolean =>
  isBlank(text) && !attachments?.length && !operation

/** Stores a draft, but never in the place of one that the person has not seen yet. */
export async function saveDraft({ unjoinedDrafts, cache }: ControllerState, draft: DraftRecord): Promise<void> {
  if (!unjoinedDrafts) return cache?.saveDraft(draft)
  unjoinedDrafts.set(draft.id, draft)
  if (!isEmptyDraft(draft)) throw new Error(draftFailure)
}

/** Puts what was written meanwhile after the stored drafts, which can be read now. */
export async function joinDrafts(state: ControllerState, cache: WorkspaceCache): Promise<void> {
  const written = state.unjoinedDrafts ?? new Map<string, DraftRecord>()
  const open = currentDraft(state)
  if (open) written.set(open.id, open)
  state.unjoinedDrafts = null
  const joined = [...written.values()]
    .filter((draft) => !isEmptyDraft(draft))
    .map((draft) => {
      const stored = cache.getDraft(draft.id)
      if (!stored) return draft
      return {
        ...stored,
        text: joinParagraphs([stored.text, draft.text]),
        attachments: [...(stored.attachments ?? []), ...(draft.attachments ?? [])],
      }
    })
  await Promise.all(joined.map((draft) => cache.saveDraft(draft)))
}

/** The composer that a draft was left with. */
export const composerOfDraft = (draft: DraftRecord | null | undefined): ComposerValues => ({
  text: draft?.text ?? '',
  attachments: draft?.attachments ?? [],
  modelPolicy: draft?.modelPolicy,
  speed: draft?.speed,
})

/** The same files, as far as their uploads have come: these go on while nobody can write. */
export function withUploadResults(files: readonly Attachment[], changed: readonly Attachment[]): readonly Attachment[] {
  const latest = files.map((file) =>
    isAttachmentDraft(file)
      ? (changed.find((other) => isAttachmentDraft(other) && other.id === file.id) ?? file)
      : file,
  )
  return latest.some((file, index) => file !== files[index]) ? latest : files
}

/** To store a longer text takes a while, so a new letter is shown before. It may take along those that follow at once. */
const longText = 50_000
const longTextPauseMs = 200

interface ComposerOperations extends Pick<
  WorkspaceController,
  'setComposer' | 'setText' | 'writeDraft' | 'flushDraft'
> {
  /** Stores what still waits to be stored, as long as the conversation and its cache are there. */
  storeWaiting(): Promise<void>
}

export function createComposer(state: ControllerState): ComposerOperations {
  let waiting: ReturnType<typeof setTimeout> | undefined

  async function flushDraft(): Promise<void> {
    const draft = currentDraft(state)
    if (draft) await saveDraft(state, draft)
  }

  async function saveChange(): Promise<void> {
    const { selection } = state
    try {
      await flushDraft()
    } catch (error) {
      if (state.selection === selection) state.publish({ error: errorText(error, draftFailure) })
    }
  }

  async function storeWaiting(): Promise<void> {
    if (waiting === undefined) return
    clearTimeout(waiting)
    waiting = undefined
    await saveChange()
  }

  const setComposer: ComposerOperations['setComposer'] = (agentId, update, conversationId) => {
    const { conversationId: openId, text, attachments, modelPolicy, speed } = state.getSnapshot()
    if (agentId !== state.agentId || (conversationId ?? openId) !== openId) return
    const before: ComposerValues = { text, attachments, modelPolicy, speed }
    const changed = { ...before, ...update(before) }
    const after = isComposerLocked(state)
      ? { ...before, attachments: withUploadResults(attachments, changed.attachments) }
      : changed
    const fields = ['text', 'attachments', 'modelPolicy', 'speed'] as const
    if (fields.every((field) => after[field] === before[field])) return
    state.publish(after, 'composer')
    const isLongText = after.text !== before.text && after.text.length > longText
    if (isLongText && after.attachments === before.attachments)
      waiting ??= setTimeout(() => void storeWaiting(), longTextPauseMs)
    else void saveChange()
  }

  return {
    flushDraft,
    storeWaiting,
    setComposer,
    writeDraft(id, update) {
      const open = currentDraft(state)
      if (open?.id === id) {
        state.publish({ text: update(open.text) }, 'composer')
        void saveChange()
        return true
      }
      const named = readConversationKey(id)
      const draft = knownDraft(state, id) ?? (named && { id, ...named, text: '' })
      if (draft) saveQuietly(saveDraft(state, { ...draft, text: update(draft.text) }), 'Draft')
      return false
    },
    setText(text) {
      if (state.agentId !== null) setComposer(state.agentId, (values) => ({ ...values, text }))
    },
  }
}
