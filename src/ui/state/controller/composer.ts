import { errorText } from '#shared/api-error.ts'
import { conversationKey } from '#shared/keys.ts'
import type { DraftRecord } from '../cache/rows.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type { PendingInput } from '../delivery/types.ts'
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

/** The composer that a draft was left with. */
export const composerOfDraft = (draft: DraftRecord | null | undefined): ComposerValues => ({
  text: draft?.text ?? '',
  attachments: draft?.attachments ?? [],
  modelPolicy: draft?.modelPolicy,
  speed: draft?.speed,
})

type ComposerOperations = Pick<WorkspaceController, 'setComposer' | 'setText' | 'flushDraft'>

export function createComposer(state: ControllerState): ComposerOperations {
  async function flushDraft(): Promise<void> {
    const draft = currentDraft(state)
    if (draft) await state.cache?.saveDraft(draft)
  }

  async function saveChange(): Promise<void> {
    const { selection } = state
    try {
      await flushDraft()
    } catch (error) {
      if (state.selection === selection) state.publish({ error: errorText(error, draftFailure) })
    }
  }

  const setComposer: ComposerOperations['setComposer'] = (agentId, update, conversationId) => {
    const { conversationId: openId, text, attachments, modelPolicy, speed } = state.getSnapshot()
    if (agentId !== state.agentId || (conversationId ?? openId) !== openId || isComposerLocked(state)) return
    const before: ComposerValues = { text, attachments, modelPolicy, speed }
    const after = { ...before, ...update(before) }
    const fields = ['text', 'attachments', 'modelPolicy', 'speed'] as const
    if (fields.every((field) => after[field] === before[field])) return
    state.publish(after, 'composer')
    void saveChange()
  }

  return {
    flushDraft,
    setComposer,
    setText(text) {
      if (state.agentId !== null) setComposer(state.agentId, (values) => ({ ...values, text }))
    },
  }
}
