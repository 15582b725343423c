import { type FormEvent, useState } from 'react'
import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import { LocalAgentFields } from './agent-fields.tsx'
import { longestName, useAgentDraft } from './use-agent-draft.ts'

export interface LocalAgentSettingsFormProps {
  store: LocalAgentWorkspaceStore
  agent: LocalAgentRecord
  /** Shows only what runs the model. */
  modelOnly?: boolean
  /** Saved, or given up. */
  onClose: () => void
  onDeleted?: () => void
}

/** Changes an agent of this computer. */
export function LocalAgentSettingsForm({
  store,
  agent,
  modelOnly = false,
  onClose,
  onDeleted,
}: LocalAgentSettingsFormProps) {
  const draft = useAgentDraft(agent)
  const { pending, error, clearError, run } = useAction()
  const [fieldError, setFieldError] = useState<string | null>(null)
  const input = draft.inputFor(modelOnly ? 'model' : 'all')
  const problem = error ?? fieldError

  async function save(event: FormEvent) {
    event.preventDefault()
    if (!input) return
    setFieldError(null)
    if (await run(() => store.saveAgent(input), 'The settings could not be saved.')) onClose()
  }
  return (
    <form aria-label="Agent settings" onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
      {!modelOnly && (
        <>
          <Heading>Profile</Heading>
          <Field label="Name">
            <Input
              id="local-agent-name"
              required
              dir="auto"
              maxLength={longestName}
              value={draft.name}
              disabled={pending}
              onValueChange={(name) => draft.change({ name })}
            />
          </Field>
        </>
      )}
      <Heading>{modelOnly ? 'Runtime and inference' : 'Runtime and project'}</Heading>
      <LocalAgentFields
        {...{ agent, draft, modelOnly }}
        client={store.client}
        disabled={pending}
        onError={(next) => {
          clearError()
          setFieldError(next)
        }}
      />
      <FailureText>{problem}</FailureText>
      <Text as="p" size="sm" tone="muted" className="text-pretty">
        New conversations use these settings. You can bring context from an existing conversation.
      </Text>
      <div className="flex items-center gap-1">
        {!modelOnly && (
          <ConfirmDialog
            tone="danger"
            title={`Delete ${agent.name}?`}
            description="Delete this Local agent and its Local conversations? The runtime keeps its own native history."
            cancelLabel="Keep agent"
            confirmLabel="Delete agent"
            pendingLabel="Deleting…"
            fallbackError="The agent could not be deleted."
            trigger={
              <Button variant="ghost" size="compact" disabled={pending} className="-ms-2">
                Delete agent
              </Button>
            }
            // This view goes with the agent, so whoever opened it has to hear of it first.
            onConfirm={() => store.deleteAgent(agent.id).then(onDeleted)}
          />
        )}
        <span className="flex-1" />
        {!modelOnly && pageBridge.exportLocalAgent && (
          <Button
            variant="ghost"
            size="compact"
            disabled={pending}
            onClick={() =>
              void run(async () => pageBridge.exportLocalAgent?.(agent.id), 'The agent could not be exported.')
            }
          >
            Export
          </Button>
        )}
        <Button variant="ghost" size="compact" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={!input}>
          Save
        </Button>
      </div>
    </form>
  )
}

const Heading = ({ children }: { children: string }) => (
  <Text as="h3" weight="semibold">
    {children}
  </Text>
)
