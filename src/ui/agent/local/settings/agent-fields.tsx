import type { LocalAgentRecord, LocalRuntimeKind } from '#shared/local-agents/records.ts'
import { localRuntimeKinds } from '#shared/local-agents/records.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { InferenceConnectionPicker } from '../inference/connection-picker.tsx'
import { ProjectFolderField } from './folder-field.tsx'
import { ProjectFoldersDialog } from './project-folders.tsx'
import { LocalRuntimeModelField } from './runtime-model-field.tsx'
import type { AgentDraft } from './use-agent-draft.ts'

const runtimeOptions = localRuntimeKinds.map((kind) => ({ value: kind, label: localRuntimeNames[kind] }))

export interface LocalAgentFieldsProps {
  client: LocalAgentClient
  agent?: LocalAgentRecord | undefined
  draft: AgentDraft
  /** It is being saved. */
  disabled: boolean
  /** Leaves out what has nothing to do with the model. */
  modelOnly?: boolean
  onError: (error: string | null) => void
}

/** What runs an agent, and where. Without a form: one stands around it, here or in the creation. */
export function LocalAgentFields({ client, agent, draft, disabled, modelOnly, onError }: LocalAgentFieldsProps) {
  const { kind, model, folder, connection, change } = draft
  return (
    <div data-sensitive className="flex flex-col gap-4">
      <Field label="Runtime">
        <Select
          id="local-runtime"
          block
          options={runtimeOptions}
          value={kind}
          disabled={disabled || draft.isConnecting}
          onValueChange={(next: LocalRuntimeKind) => next !== kind && change({ kind: next, model: '' })}
        />
      </Field>
      {kind === 'openclaw' ? (
        <InferenceConnectionPicker
          client={client}
          selected={
            connection === undefined ? (agent?.runtime.inferenceConnectionId ?? null) : (connection?.id ?? null)
          }
          onSelect={(next) => change({ connection: next })}
          onConnecting={draft.setIsConnecting}
        />
      ) : (
        <LocalRuntimeModelField
          key={kind}
          client={client}
          runtime={kind}
          model={model}
          disabled={disabled}
          onModel={(next) => change({ model: next })}
        />
      )}
      {!modelOnly && (
        <ProjectFolderField
          folder={folder}
          disabled={disabled}
          action={<ProjectFoldersDialog client={client} />}
          onFolder={(next) => change({ folder: next })}
          onError={onError}
        />
      )}
    </div>
  )
}
