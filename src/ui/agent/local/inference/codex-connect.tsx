import { useState } from 'react'
import { type InferenceConnection, readInferenceConnection } from '#shared/local-agents/records.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { ask } from '#ui/state/local-agents/client.ts'
import { useRuntimeStatus } from '../settings/use-runtime-status.ts'
import type { ProviderFormProps } from './endpoint-form.tsx'
import { ProviderFrame } from './provider-frame.tsx'

const refusals = {
  missing: 'Install Codex to continue.',
  'sign-in-required': 'Run codex login to sign in.',
  unavailable: 'Codex models are unavailable.',
  ready: 'Codex models are unavailable.',
}

/** Lets OpenClaw use the account with which Codex is signed in on this computer. */
export function CodexInferenceConnect({ client, onConnecting, onConnected, onCancel }: ProviderFormProps) {
  const { status, retry } = useRuntimeStatus(client, 'codex')
  const [chosen, setChosen] = useState<string | null>(null)
  const { pending, error, run } = useAction()
  const models = status?.status === 'ready' ? status.models : []
  const model = chosen ?? models[0]?.id

  async function connect() {
    if (model === undefined || pending) return
    onConnecting(true)
    let connection: InferenceConnection | undefined
    await run(async () => {
      connection = await ask(client, 'saveCodexInference', { model }, readInferenceConnection)
    }, 'Codex could not be connected.')
    onConnecting(false)
    if (connection) onConnected(connection)
  }

  return (
    <ProviderFrame
      error={error}
      isBusy={pending}
      connectLabel="Connect Codex"
      canConnect
      onConnect={model === undefined ? undefined : () => void connect()}
      onCancel={onCancel}
      actions={
        status &&
        model === undefined && (
          <Button variant="outline" size="compact" onClick={retry}>
            Retry
          </Button>
        )
      }
    >
      <Text as="p" size="sm" tone="muted">
        OpenClaw uses the Codex account and local Codex home on this computer.
      </Text>
      {model === undefined ? (
        <Text as="p" role="status" size="sm">
          {status ? refusals[status.status] : 'Checking Codex…'}
        </Text>
      ) : (
        <Field label="Codex model">
          <Select
            id="local-codex-inference-model"
            block
            options={models.map(({ id, name }) => ({ value: id, label: name }))}
            value={model}
            disabled={pending}
            onValueChange={setChosen}
          />
        </Field>
      )}
    </ProviderFrame>
  )
}
