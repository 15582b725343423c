import { useState } from 'react'
import { type InferenceConnection, readInferenceConnection } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select, type SelectOption } from '#ui/base/kit/select.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { CodexInferenceConnect } from './codex-connect.tsx'
import { EndpointForm } from './endpoint-form.tsx'
import { HostedInferenceConnect } from './hosted-connect.tsx'
import { UpdateProviderKeyDialog } from './key-dialog.tsx'

type Provider = 'codex' | 'grok' | 'custom' | 'quillmar'

const allProviders: readonly SelectOption<Provider>[] = [
  { value: 'codex', label: 'Codex sign-in' },
  { value: 'grok', label: 'Grok' },
  { value: 'custom', label: 'Custom endpoint' },
  { value: 'quillmar', label: 'Quillmar' },
]
const providers = allProviders.filter(({ value }) => value !== 'quillmar' || pageBridge.localQuillmarInference)

const providerFieldId = 'local-inference-provider'
const connectionFieldId = 'local-inference'

/** Once it is there: what had the focus goes with the form or the connection. */
const focusField = (id: string) => void requestAnimationFrame(() => document.getElementById(id)?.focus())

export interface InferenceConnectionPickerProps {
  client: LocalAgentClient
  selected: string | null
  /** Null after the selected one was disconnected. */
  onSelect: (connection: InferenceConnection | null) => void
  onConnecting: (isConnecting: boolean) => void
}

/** What serves the model of an OpenClaw agent: one of the connections of this computer, or a new one. */
export function InferenceConnectionPicker({
  client,
  selected,
  onSelect,
  onConnecting,
}: InferenceConnectionPickerProps) {
  const {
    data: connections,
    error,
    control,
  } = useRecordControl(
    () => ask(client, 'inference', undefined, listOf(readInferenceConnection)),
    'The inference connections could not be read.',
  )
  const [provider, setProvider] = useState<Provider | null>(null)
  const [isConnecting, setIsConnecting] = useState(false)

  const connection = connections?.find(({ id }) => id === selected)
  const without = (id: string) => (control.getSnapshot().data ?? []).filter((each) => each.id !== id)
  const add = (added: InferenceConnection) => {
    control.replace([...without(added.id), added])
    setProvider(null)
    onSelect(added)
    focusField(connectionFieldId)
  }
  const form = {
    client,
    onConnected: add,
    onCancel() {
      setProvider(null)
      focusField(providerFieldId)
    },
    onConnecting(next: boolean) {
      setIsConnecting(next)
      onConnecting(next)
    },
  }
  return (
    <>
      {connections && connections.length > 0 && (
        <Field label="Inference connection">
          <Select
            id={connectionFieldId}
            block
            placeholder="Choose a connection"
            options={connections.map(({ id, model, endpoint }) => ({ value: id, label: model, description: endpoint }))}
            value={connection?.id ?? null}
            disabled={isConnecting}
            onValueChange={(id) => onSelect(connections.find((each) => each.id === id) ?? null)}
          />
        </Field>
      )}
      {connection && (
        <div className="-ms-2.5 flex flex-wrap items-center gap-1">
          {connection.mode === 'direct' && (
            <UpdateProviderKeyDialog key={connection.id} client={client} connection={connection} />
          )}
          <ConfirmDialog
            tone="danger"
            title={`Disconnect ${connection.model}?`}
            description="This disconnects every Local agent using this connection. Conversations and drafts stay on this computer."
            confirmLabel="Disconnect"
            fallbackError="The connection could not be removed."
            trigger={
              <Button variant="ghost" size="compact">
                Disconnect inference
              </Button>
            }
            onConfirm={async () => {
              await tell(client, 'removeInference', { id: connection.id })
              control.replace(without(connection.id))
              onSelect(null)
              focusField(providerFieldId)
            }}
          />
        </div>
      )}
      {connections && selected !== null && !connection && (
        <Text as="p" size="sm" tone="muted">
          This inference connection is disconnected.
        </Text>
      )}
      <Field label="Provider">
        <Select
          id={providerFieldId}
          block
          placeholder="Choose a provider"
          options={providers}
          value={provider}
          disabled={isConnecting}
          onValueChange={setProvider}
        />
      </Field>
      {(provider === 'grok' || provider === 'custom') && (
        <EndpointForm key={provider} {...form} isGrok={provider === 'grok'} />
      )}
      {provider === 'codex' && <CodexInferenceConnect {...form} />}
      {provider === 'quillmar' && <HostedInferenceConnect {...form} />}
      <FailureText>{error}</FailureText>
    </>
  )
}
