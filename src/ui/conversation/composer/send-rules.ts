import {
  type Attachment,
  type AttachmentDraft,
  attachmentSendBlocker,
  isAttachmentDraft,
} from '#ui/state/api/attachments.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'

/** What the person has written. The composer's owner holds it. */
export interface ComposerDraft {
  readonly text: string
  readonly attachments?: readonly Attachment[] | undefined
  /** Set while a message that could not be sent waits for another try; text and files are frozen then. */
  readonly operation?: unknown
}

/** A change of the draft that keeps whatever else its owner holds in it. */
export type DraftUpdate = <Draft extends ComposerDraft>(draft: Draft) => Draft

export interface ComposerState {
  /** With the attachments as they are shown. */
  readonly draft: ComposerDraft
  readonly disabled: boolean
  readonly actionDisabled: boolean
  /** The button stops the agent instead of sending. */
  readonly canStop: boolean
  /** Files of the desktop file dialog are being added. */
  readonly addingNativeFiles: boolean
  readonly hasNativeFiles: boolean
  /** The person speaks instead of writing. */
  readonly isVoiceBusy: boolean
}

export interface StatusLine {
  readonly text: string
  readonly isAlert: boolean
}

export const waitForLastMessage = 'Wait for your last message to be sent.'
export const takesNoFiles = 'Files can’t be attached here.'

export const avatarCommandSuggestion: ComposerSuggestion = {
  name: 'avatar',
  display_name: 'Avatar',
  description: 'Choose a style or customize your agent’s character',
  source: 'native',
  skill_model_visible: false,
}

/** An upload that ran in an earlier composer ended with it. */
export function shownAttachments(
  attachments: readonly Attachment[] = [],
  progress: ReadonlyMap<string, number>,
): readonly Attachment[] {
  return attachments.map((attachment) =>
    isAttachmentDraft(attachment) && attachment.status === 'uploading' && !progress.has(attachment.id)
      ? { ...attachment, status: 'failed', error: attachment.error ?? 'Upload stopped.' }
      : attachment,
  )
}

const sendBlocker = ({ draft }: ComposerState) => (draft.operation ? null : attachmentSendBlocker(draft.attachments))

export function isLocked({ draft, disabled, addingNativeFiles, isVoiceBusy }: ComposerState): boolean {
  return disabled || Boolean(draft.operation) || addingNativeFiles || isVoiceBusy
}

/** An empty message is the owner's to refuse. */
export function maySend(state: ComposerState): boolean {
  const { disabled, actionDisabled, canStop, addingNativeFiles, isVoiceBusy } = state
  const isBusy = disabled || actionDisabled || addingNativeFiles || isVoiceBusy
  return !canStop && !isBusy && sendBlocker(state) === null
}

export function isActionDisabled(state: ComposerState): boolean {
  const { draft, canStop, hasNativeFiles } = state
  if (canStop) return false
  const isEmpty = draft.text.trim() === '' && !draft.attachments?.length && !hasNativeFiles
  return !maySend(state) || (!draft.operation && isEmpty)
}

export function actionLabel({ canStop, draft }: ComposerState, submitLabel?: string): string {
  if (canStop) return 'Stop'
  return submitLabel ?? (draft.operation ? 'Retry message' : 'Send message')
}

export function statusLine(state: ComposerState): StatusLine | null {
  const { draft, addingNativeFiles } = state
  if (addingNativeFiles) return { text: 'Adding files…', isAlert: false }
  const failed = draft.operation ? undefined : draft.attachments?.find(isFailedDraft)
  if (failed) return { text: `${failed.fileName} didn’t upload. ${failed.error ?? ''}`.trimEnd(), isAlert: true }
  const text = sendBlocker(state)
  return text === null ? null : { text, isAlert: false }
}

const isFailedDraft = (attachment: Attachment): attachment is AttachmentDraft =>
  isAttachmentDraft(attachment) && attachment.status === 'failed'

/** What a text asks of the avatar customizer, if it does: the words after the command. */
export function avatarCommand(text: string): { readonly description: string | null } | null {
  const found = /^\/avatar(?:\s+(.+))?$/is.exec(text.trim())
  return found && { description: found[1] ?? null }
}
