import { useEffect, useState } from 'react'
import type { HostedInferenceStatus } from '#bridge/local-agents.ts'
import { errorText } from '#shared/api-error.ts'
import type { InferenceConnection } from '#shared/local-agents/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ProviderFormProps } from './endpoint-form.tsx'
import { ProviderFrame } from './provider-frame.tsx'

/** Read anew after each change of the sign-in. */
function useHostedStatus() {
  const [state, setState] = useState<{ status: HostedInferenceStatus | null; error: string | null }>({
    status: null,
    error: null,
  })
  useEffect(() => {
    let reading = 0
    const read = () => {
      const ours = ++reading
      setState({ status: null, error: null })
      pageBridge.localQuillmarInference?.status().then(
        (status) => ours === reading && setState({ status, error: null }),
        (error: unknown) =>
          ours === reading &&
          setState({ status: null, error: errorText(error, 'The models of Quillmar could not be read.') }),
      )
    }
    const end = pageBridge.onSession?.(read)
    read()
    return () => {
      reading++
      end?.()
    }
  }, [])
  return state
}

/** Lets OpenClaw use the models that the organization pays for. */
export function HostedInferenceConnect({ onConnecting, onConnected, onCancel }: Omit<ProviderFormProps, 'client'>) {
  const { status, error: readError } = useHostedStatus()
  const [chosen, setChosen] = useState<string | null>(null)
  const { pending, error, run } = useAction()
  const models = status?.state === 'ready' ? status.models : []
  const model = models.find(({ id }) => id === chosen)?.id ?? models[0]?.id

  async function connect() {
    if (model === undefined || pending) return
    onConnecting(true)
    let connection: InferenceConnection | undefined
    await run(async () => {
      connection = await pageBridge.localQuillmarInference?.connect(model)
    }, 'Quillmar inference could not be connected.')
    onConnecting(false)
    if (connection) onConnected(connection)
  }

  return (
    <ProviderFrame
      error={error ?? readError}
      isBusy={pending}
      connectLabel="Connect inference"
      canConnect={model !== undefined}
      onConnect={status?.state === 'ready' ? () => void connect() : undefined}
      onCancel={onCancel}
      actions={
        status &&
        status.state !== 'ready' && (
          <Button
            variant="outline"
            size="compact"
            onClick={() => void run(async () => pageBridge.signIn?.(), 'The sign-in could not be started.')}
          >
            {status.state === 'sign-in-expired' ? 'Sign in to Quillmar again' : 'Sign in to Quillmar'}
          </Button>
        )
      }
    >
      <Text as="p" size="sm" tone="muted">
        Uses token credit from the organization you choose at sign-in.
      </Text>
      {status?.state === 'ready' && (
        <Field label="Quillmar model">
          <Select
            id="local-quillmar-model"
            block
            options={models.map(({ id, name }) => ({ value: id, label: name }))}
            value={model ?? null}
            disabled={pending}
            onValueChange={setChosen}
          />
        </Field>
      )}
    </ProviderFrame>
  )
}
