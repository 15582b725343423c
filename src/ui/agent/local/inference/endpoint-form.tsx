import { useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { type InferenceConnection, readInferenceConnection } from '#shared/local-agents/records.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { grokAddress, readEndpoint } from './endpoint.ts'
import { ProviderFrame } from './provider-frame.tsx'

export interface ProviderFormProps {
  client: LocalAgentClient
  /** While a connection is made, nothing around it may change. */
  onConnecting: (isConnecting: boolean) => void
  onConnected: (connection: InferenceConnection) => void
  onCancel: () => void
}

/** Connects to a provider on the internet, or to a model on this computer. */
export function EndpointForm({
  client,
  isGrok,
  onConnecting,
  onConnected,
  onCancel,
}: ProviderFormProps & { isGrok: boolean }) {
  const [url, setUrl] = useState('')
  const [isUrlWritten, setIsUrlWritten] = useState(false)
  const [model, setModel] = useState('')
  const [key, setKey] = useState('')
  const [vision, setVision] = useState(false)
  const { pending, error, run } = useAction()
  const endpoint = readEndpoint(isGrok ? grokAddress : url)
  const isUrlWrong = isUrlWritten && !isBlank(url) && endpoint === null
  const needsKey = endpoint?.mode === 'direct'
  const canConnect = endpoint !== null && !isBlank(model) && (!needsKey || !isBlank(key))

  async function connect() {
    if (!canConnect || pending) return
    onConnecting(true)
    let connection: InferenceConnection | undefined
    await run(async () => {
      const { mode, address } = endpoint
      const input = { mode, endpoint: address, model: model.trim(), vision, ...(needsKey && { key: key.trim() }) }
      connection = await ask(client, 'saveInference', input, readInferenceConnection)
    }, 'The connection could not be added.')
    onConnecting(false)
    if (connection) onConnected(connection)
  }

  return (
    <ProviderFrame
      error={error}
      isBusy={pending}
      connectLabel="Add connection"
      canConnect={canConnect}
      onConnect={() => void connect()}
      onCancel={onCancel}
    >
      {!isGrok && (
        <Field label="Custom inference URL" error={isUrlWrong && 'Begin with http:// or https://'}>
          <Input
            id="local-inference-url"
            type="url"
            autoFocus
            placeholder="https://models.example.com/v1"
            value={url}
            disabled={pending}
            onValueChange={setUrl}
            onBlur={() => setIsUrlWritten(true)}
          />
        </Field>
      )}
      <Field label="Model identifier">
        <Input
          id="local-inference-model"
          autoFocus={isGrok}
          spellCheck={false}
          value={model}
          disabled={pending}
          onValueChange={setModel}
        />
      </Field>
      {needsKey && (
        <Field label={isGrok ? 'xAI API key' : 'Provider API key'}>
          <Input
            id="local-provider-key"
            type="password"
            autoComplete="off"
            value={key}
            disabled={pending}
            onValueChange={setKey}
          />
        </Field>
      )}
      <Field orientation="horizontal" label="Model supports images">
        <Switch id="local-inference-vision" checked={vision} disabled={pending} onCheckedChange={setVision} />
      </Field>
    </ProviderFrame>
  )
}
