import type { LocalRuntimeKind } from '#shared/local-agents/records.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { useRuntimeStatus } from './use-runtime-status.ts'

export interface LocalRuntimeModelFieldProps {
  client: LocalAgentClient
  runtime: LocalRuntimeKind
  /** Empty: the runtime's own choice. */
  model: string
  onModel: (id: string, name?: string) => void
  disabled?: boolean
  /** Asks the Codex that the person already runs. */
  appServer?: 'running' | undefined
}

/** Says whether the runtime is there and signed in, and lets the person choose its model. Its host keys it by both. */
export function LocalRuntimeModelField(props: LocalRuntimeModelFieldProps) {
  const { client, runtime, model, onModel, disabled = false, appServer } = props
  const { status, retry } = useRuntimeStatus(client, runtime, appServer)
  const name = localRuntimeNames[runtime]
  if (!status) {
    return (
      <Text as="p" role="status" size="sm" tone="muted">
        Checking {name}…
      </Text>
    )
  }
  if (status.status !== 'ready') {
    const problems = {
      missing: `Install ${name} on this computer.`,
      'sign-in-required': `Sign in to ${name} on this computer.`,
      unavailable: appServer ? 'Start the Codex app server on this computer, then retry.' : `${name} is unavailable.`,
    }
    return (
      <div className="flex items-center justify-between gap-3">
        <Text as="p" role="status" tone="muted">
          {problems[status.status]}
        </Text>
        <Button variant="outline" size="compact" disabled={disabled} onClick={retry}>
          Retry
        </Button>
      </div>
    )
  }
  if (status.models.length === 0) {
    return (
      <Text as="p" size="sm" tone="muted">
        {name} will use its configured model.
      </Text>
    )
  }
  return (
    <Field label="Model">
      <Select
        block
        placeholder={model || `${name} configured model`}
        options={status.models.map(({ id, name: label }) => ({ value: id, label }))}
        value={model || null}
        disabled={disabled}
        onValueChange={(id) => onModel(id, status.models.find((each) => each.id === id)?.name)}
      />
    </Field>
  )
}
