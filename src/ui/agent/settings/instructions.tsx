import type { FormEvent } from 'react'
import { errorText, TavApiError } from '#shared/api-error.ts'
import type { HeldTextOptions } from '#ui/base/common/held-text.ts'
import { useHeldText } from '#ui/base/common/use-held-text.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { FailureText, Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { LoadFailure } from '../panel/load-failure.tsx'

/** The instructions as a text that is held until it is saved, and kept in the cache until then. */
export function instructionsText(data: WorkspaceCache, agentId: string): HeldTextOptions<string> {
  const settings = data.settings(agentId)
  return {
    saved() {
      const value = settings.get(agentId)?.value
      return value && { text: value.instructions, version: value.version }
    },
    refresh: () => settings.utils.refetch({ throwOnError: true }),
    write: ({ text, version }) =>
      settings
        .update(agentId, { metadata: { expectedVersion: version } }, (row) => {
          row.value.instructions = text
        })
        .when('settled'),
    draft: {
      get() {
        const draft = data.instructionsDrafts.get(agentId)
        return draft && { text: draft.text, version: draft.expectedVersion }
      },
      set: (next) =>
        next ? data.saveInstructionsDraft(agentId, next.text, next.version) : data.clearInstructionsDraft(agentId),
    },
  }
}

export function InstructionsSettings() {
  const { data, agent } = usePanelHost()
  const settings = data.settings(agent.id)
  const state = useLoadState(settings)
  const drafts = useLoadState(data.instructionsDrafts)
  if (state === 'failed') {
    return (
      <LoadFailure
        error="Instructions could not be loaded. Close and reopen the workspace to retry."
        onRetry={() => void settings.utils.refetch()}
      />
    )
  }
  if (state === 'loading' || drafts === 'loading') {
    return (
      <Text as="p" role="status" tone="muted">
        Loading instructions…
      </Text>
    )
  }
  return <InstructionsEditor />
}

function InstructionsEditor() {
  const { data, agent } = usePanelHost()
  const saved = useRow(data.settings(agent.id), agent.id)?.value
  const { held, text, error, ...state } = useHeldText(instructionsText(data, agent.id), saved?.instructions)
  if (!saved) return null
  const fieldErrors = error instanceof TavApiError ? error.errors?.instructions : undefined
  return (
    <AgentInstructionsForm
      {...state}
      text={text ?? saved.instructions}
      dirty={text !== null && text !== saved.instructions}
      canManage={saved.can_manage}
      fieldError={fieldErrors}
      error={error && !fieldErrors ? errorText(error, 'Could not save instructions. Try again.') : undefined}
      theirs={state.isOutdated ? saved.instructions : undefined}
      onChange={held.setText}
      onSave={() => void held.save()}
      onDiscard={() => void held.discard()}
    />
  )
}

export interface AgentInstructionsFormProps {
  text: string
  dirty: boolean
  pending: boolean
  saved: boolean
  canManage: boolean
  maxLength?: number
  fieldError?: readonly string[] | undefined
  error?: string | undefined
  /** What somebody else has saved while the person wrote. */
  theirs?: string | undefined
  onChange: (text: string) => void
  onSave: () => void
  onDiscard: () => void
}

export function AgentInstructionsForm({
  text,
  dirty,
  pending,
  saved,
  canManage,
  maxLength,
  fieldError,
  error,
  theirs,
  onChange,
  onSave,
  onDiscard,
}: AgentInstructionsFormProps) {
  return (
    <form
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        onSave()
      }}
      className="flex flex-col gap-3"
    >
      {theirs !== undefined && (
        <Callout
          tone="warning"
          title="Somebody else changed the instructions meanwhile"
          description="Saving replaces their text with yours. Discard keeps theirs."
        >
          <Text
            as="div"
            dir="auto"
            size="sm"
            breakWords
            className="mt-1.5 max-h-48 overflow-y-auto whitespace-pre-wrap"
          >
            {theirs || 'Their text is empty.'}
          </Text>
        </Callout>
      )}
      <Field label={<VisuallyHidden>Instructions</VisuallyHidden>} error={fieldError?.join(' ')}>
        <Textarea
          dir="auto"
          value={text}
          maxLength={maxLength}
          readOnly={pending || !canManage}
          onValueChange={onChange}
          className="min-h-60 text-ui-md"
        />
      </Field>
      {!canManage && (
        <Text as="p" size="sm" tone="muted">
          Only this agent’s managers can change its instructions.
        </Text>
      )}
      {error && theirs === undefined && <FailureText>{error}</FailureText>}
      {(dirty || pending || saved) && (
        <div className="flex items-center justify-end gap-2">
          {saved && !dirty && (
            <Text as="p" role="status" size="sm" tone="muted">
              Saved
            </Text>
          )}
          {dirty && (
            <Button variant="ghost" size="compact" disabled={pending} onClick={onDiscard}>
              Discard
            </Button>
          )}
          <Button
            type="submit"
            variant="primary"
            size="compact"
            busy={pending}
            disabled={!dirty || !canManage}
            focusableWhenDisabled
          >
            {pending ? 'Saving…' : 'Save'}
          </Button>
        </div>
      )}
    </form>
  )
}
