import {
  type ChangeEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { isBlank } from '#shared/checks.ts'
import { type Attachment, isAttachmentDraft } from '#ui/state/api/attachments.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { CallButton, type CallButtonProps } from '../voice/call/call-button.tsx'
import { DictationButton, type DictationButtonProps } from '../voice/dictation/dictation-button.tsx'
import { ArrowUp, RefreshCw, Square } from '#ui/base/kit/icons/registry.ts'
import { InputGroup } from '#ui/base/kit/input-group.tsx'
import { AttachmentChip, isPicture, type NativeFile, NativeFileChip } from './attachment-chip.tsx'
import { type ComposerFieldProps, pastedFiles, type PasteEvent } from './composer-field.ts'
import { composerLabel } from './composer-focus.ts'
import type { RenderAgentAvatar } from './mentions/mention-mark.tsx'
import type { LoadSuggestions } from './mentions/suggestion-cache.ts'
import {
  actionLabel,
  avatarCommand,
  avatarCommandSuggestion,
  type ComposerDraft,
  type ComposerState,
  type DraftUpdate,
  isActionDisabled,
  isLocked,
  maySend,
  statusLine,
} from './send-rules.ts'
import { MessageTextField, PlainTextField } from './text-field.tsx'
import type { UploadAttachment } from './uploads/attachment-uploader.ts'
import { useAttachments } from './use-attachments.ts'

/** Files that the desktop's own dialog gives, in place of uploads. */
export interface NativeFiles {
  readonly items: readonly NativeFile[]
  readonly busy: boolean
  readonly canChoose: boolean
  /** `folders` were among them, and are refused by name. */
  readonly add?: ((files: readonly File[], folders: readonly string[]) => void) | undefined
  readonly choose: () => void
  readonly remove: (id: string) => void
}

export interface MessageComposerHandle {
  /** `folders` were among them, and are refused by name. */
  addFiles(files: readonly File[], folders?: readonly string[]): void
  /** The text field, unless it is locked. */
  focusTarget(): HTMLElement | null
  readonly locked: boolean
}

export interface MessageComposerProps {
  agentName: string
  draft: ComposerDraft
  onChange: (update: DraftUpdate) => void
  onSubmit: () => void
  disabled?: boolean | undefined
  /** The person may write, but not send. A text tells them why once they try. */
  actionDisabled?: boolean | string | undefined
  inputLabel?: string | undefined
  submitLabel?: string | undefined
  /** While the agent works, the button stops it. */
  onStop?: (() => void) | undefined
  /** What the suggestions belong to. They are asked for anew when it changes. */
  commandScope?: string | undefined
  /** Without it, the field is plain text. */
  loadCommands?: LoadSuggestions | undefined
  renderAgentAvatar?: RenderAgentAvatar | undefined
  renderTextarea?: ((field: ComposerFieldProps) => ReactNode) | undefined
  renderControls?: ((chooseFiles: () => void, locked: boolean) => ReactNode) | undefined
  /** Without it, files cannot be attached. */
  upload?: UploadAttachment | undefined
  nativeFiles?: NativeFiles | undefined
  /** Lets the person speak a message. It gets the whole text: what was written, and what was said. */
  voice?: Pick<DictationButtonProps, 'createSession' | 'onTranscript'> | undefined
  /** Lets the person talk to the agent. Without a place for its button, that stands in the composer. */
  call?: ComposerCall | undefined
  /** Takes the command `/avatar` and the words after it. */
  avatar?: { readonly open: (description: string | null) => void } | undefined
  /** Stands above the box. */
  notice?: ReactNode
  ref?: Ref<MessageComposerHandle> | undefined
}

export type ComposerCall = Pick<
  CallButtonProps,
  'createSession' | 'ask' | 'onStart' | 'avatar' | 'triggerVariant' | 'triggerClassName'
> & { triggerContainer?: HTMLElement | null | undefined }

const useNextLine = lateCode(() => import('#ui/base/common/next-line.ts'), { isOptional: true })

const editableFields = 'textarea:enabled, [contenteditable=true]'
const avatarCommands = [avatarCommandSuggestion]

/** Pictures are taller than other files, so they stand together. Each comes with its place in the draft. */
const picturesFirst = (attachments: readonly Attachment[]) =>
  [...attachments.entries()].sort(([, a], [, b]) => Number(isPicture(b)) - Number(isPicture(a)))

export function MessageComposer({
  agentName,
  draft,
  onChange,
  onSubmit,
  disabled = false,
  actionDisabled = false,
  inputLabel = `Message ${agentName}`,
  submitLabel,
  onStop,
  commandScope,
  loadCommands,
  renderAgentAvatar,
  renderTextarea,
  renderControls,
  upload,
  nativeFiles,
  voice,
  call,
  avatar,
  notice,
  ref,
}: MessageComposerProps) {
  const frame = useRef<HTMLFieldSetElement>(null)
  const picker = useRef<HTMLInputElement>(null)
  const statusId = useId()
  const [isDictating, setIsDictating] = useState(false)
  const [isCalling, setIsCalling] = useState(false)
  const [callPlace, setCallPlace] = useState<HTMLElement | null>(null)
  const { attachments, sentBytes, error, ...files } = useAttachments({ stored: draft.attachments, onChange, upload })
  const state: ComposerState = {
    draft: { ...draft, attachments },
    disabled,
    actionDisabled: Boolean(actionDisabled),
    canStop: onStop !== undefined,
    addingNativeFiles: nativeFiles?.busy ?? false,
    hasNativeFiles: (nativeFiles?.items.length ?? 0) > 0,
    isVoiceBusy: isDictating || isCalling,
  }
  const nextLine = useNextLine(state.actionDisabled)
  const locked = isLocked(state)
  const [isRefused, setIsRefused] = useState(false)
  if (isRefused && (!actionDisabled || isBlank(draft.text))) setIsRefused(false)
  const status =
    statusLine(state) ??
    (isRefused && typeof actionDisabled === 'string' ? { text: actionDisabled, isAlert: false } : null)
  const mayNotSpeak = disabled || state.actionDisabled || Boolean(draft.operation)

  const setText = (text: string) => onChange((current) => ({ ...current, text }))
  const focusTarget = () => (locked ? null : (frame.current?.querySelector<HTMLElement>(editableFields) ?? null))

  const addFiles = (added: readonly File[], folders: readonly string[] = []) => {
    if (locked || added.length + folders.length === 0) return
    if (!nativeFiles) files.add(added, folders)
    else if (nativeFiles.canChoose) nativeFiles.add?.(added, folders)
  }

  const chooseFiles = () => (nativeFiles ? nativeFiles.choose() : picker.current?.click())

  const submit = () => {
    if (!maySend(state)) return setIsRefused(true)
    files.clearError()
    const command = avatar && !draft.operation ? avatarCommand(draft.text) : null
    if (!avatar || !command) return onSubmit()
    avatar.open(command.description)
    setText('')
  }

  useImperativeHandle(ref, () => ({
    addFiles,
    focusTarget,
    locked: locked || (nativeFiles !== undefined && !nativeFiles.canChoose),
  }))

  const field: ComposerFieldProps = {
    value: draft.text,
    disabled: locked,
    placeholder: inputLabel,
    'aria-label': inputLabel,
    'aria-describedby': status || error ? statusId : undefined,
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
      event.preventDefault()
      // A key held down would send the emptied text again.
      if (event.repeat) return
      submit()
      if (!locked) nextLine?.startNextLine(event.currentTarget.closest('fieldset')!)
    },
    onPaste(event: PasteEvent) {
      const pasted = pastedFiles(event)
      if (pasted.length === 0 || (nativeFiles && !nativeFiles.add)) return
      event.preventDefault()
      addFiles(pasted)
    },
  }
  const renderField = () => {
    if (renderTextarea) return renderTextarea(field)
    if (!loadCommands) return <PlainTextField textarea={field} onInsert={setText} />
    return (
      <MessageTextField
        textarea={field}
        onInsert={setText}
        commandScope={commandScope}
        loadCommands={loadCommands}
        renderAgentAvatar={renderAgentAvatar}
        localCommands={avatar && avatarCommands}
      />
    )
  }

  return (
    <fieldset ref={frame} aria-label={composerLabel} className="m-0 min-w-0 border-0 p-0 [anchor-scope:--composer]">
      {notice}
      {call && (
        <CallButton
          {...call}
          // An error of the one is settled when the other begins.
          key={`call-${isDictating}`}
          agentName={agentName}
          disabled={mayNotSpeak || isDictating}
          onBusy={setIsCalling}
          triggerContainer={call.triggerContainer === undefined ? callPlace : call.triggerContainer}
        />
      )}
      <InputGroup variant="composer" role="none" className={boxClasses}>
        {(attachments.length > 0 || state.hasNativeFiles) && (
          <ul
            aria-label="Attachments"
            className="flex max-h-[25dvh] flex-wrap items-end gap-2 overflow-y-auto overscroll-contain px-2 pt-2"
          >
            {nativeFiles?.items.map((file) => (
              <NativeFileChip
                key={file.id}
                file={file}
                locked={locked}
                onRemove={() => {
                  nativeFiles.remove(file.id)
                  focusTarget()?.focus()
                }}
              />
            ))}
            {picturesFirst(attachments).map(([index, attachment]) => (
              <AttachmentChip
                key={isAttachmentDraft(attachment) ? attachment.id : `inline-${index}`}
                attachment={attachment}
                sentBytes={isAttachmentDraft(attachment) ? sentBytes.get(attachment.id) : undefined}
                locked={locked}
                onRetry={(failed, file) => {
                  files.retry(failed, file)
                  focusTarget()?.focus()
                }}
                onRemove={() => {
                  files.remove(index)
                  focusTarget()?.focus()
                }}
              />
            ))}
          </ul>
        )}
        {renderField()}
        <div className="@container/controls px-2 pb-2">
          {/* What went wrong with the voice takes a line of its own where it would be cut. */}
          <div className="flex items-center gap-0.5 has-[[role=alert]]:flex-wrap @max-[18rem]/controls:flex-wrap">
            {/* Nothing about a held message can be chosen anew. */}
            {/* oxlint-disable-next-line react/refs -- the picker is opened by a press */}
            {!draft.operation && renderControls?.(chooseFiles, locked)}
            <div className="ms-auto flex items-center gap-0.5">
              <span ref={setCallPlace} className="contents" />
              {voice && (
                <DictationButton
                  key={`dictation-${isCalling}`}
                  createSession={voice.createSession}
                  disabled={mayNotSpeak || isCalling}
                  onBusy={setIsDictating}
                  onTranscript={(said) =>
                    voice.onTranscript([draft.text, said].filter((part) => !isBlank(part)).join('\n'))
                  }
                />
              )}
              <ActionButton state={state} label={actionLabel(state, submitLabel)} onClick={onStop ?? submit} />
            </div>
          </div>
        </div>
      </InputGroup>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        disabled={locked}
        onChange={({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
          addFiles([...(currentTarget.files ?? [])])
          focusTarget()?.focus()
          // Else the same file could not be chosen again.
          currentTarget.value = ''
        }}
      />
      <div id={statusId} className="px-3.5 text-ui-sm text-fg-muted">
        {status && <StatusText isAlert={status.isAlert}>{status.text}</StatusText>}
        {error && <StatusText isAlert>{error}</StatusText>}
      </div>
    </fieldset>
  )
}

/** The caret shows the focus. A ring around the box, which nearly always has it, would only be noise. */
const boxClasses =
  'h-auto flex-col items-stretch rounded-xl border-line shadow-composer hover:border-line has-[:is(input,textarea,[contenteditable=true]):focus-visible]:border-line has-[:is(input,textarea,[contenteditable=true]):focus-visible]:ring-0 has-[:is(input,textarea):disabled]:opacity-100 [anchor-name:--composer]'

function ActionButton({ state, label, onClick }: { state: ComposerState; label: string; onClick: () => void }) {
  const button = {
    size: 'compact',
    disabled: isActionDisabled(state),
    // Sending and stopping take turns in the same place, so a double click must not do both.
    onClick: onFirstClick(onClick),
  } as const
  if (state.draft.operation && !state.canStop) {
    return (
      <Button variant="primary" icon={RefreshCw} {...button}>
        {label}
      </Button>
    )
  }
  return (
    <IconButton
      variant="ink"
      icon={state.canStop ? <Icon icon={Square} size="xs" className="fill-current" /> : ArrowUp}
      label={label}
      className="ms-1"
      {...button}
    />
  )
}

function StatusText({ isAlert, children }: { isAlert: boolean; children: string }) {
  return (
    <p
      role={isAlert ? 'alert' : 'status'}
      className={mergeClassNames('pt-1.5 wrap-anywhere', isAlert && 'text-tone-danger')}
    >
      {children}
    </p>
  )
}
