import { type FormEvent, useId, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { SquareLock } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { EnvironmentSettings } from '#ui/state/api/computer-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { LoadFailure } from '../../panel/load-failure.tsx'
import { PermissionGate } from './permission-gate.tsx'
import { SaveFailure } from './save-failure.tsx'

/** The secrets that the agent's computer can read. */
export function SecretsSettings() {
  return (
    <PermissionGate what="secrets">
      <EnvironmentVariables />
    </PermissionGate>
  )
}

type Variable = EnvironmentSettings['variables'][number]
type VariableChange = { readonly value: string | null } | { readonly setup_only: boolean }

function EnvironmentVariables() {
  const { api, call } = usePanelAgent()
  const { data, loading, pending, error, fieldErrors, control } = useRecordControl(
    (signal) => api.sidebar.environment({ ...call, signal }),
    'Could not load configuration.',
  )
  /** The name in the open form; empty for a new variable. */
  const [edited, setEdited] = useState<string | null>(null)
  const [status, setStatus] = useState<string | null>(null)

  const isExplained = edited !== null && Boolean(fieldErrors?.name ?? fieldErrors?.value)

  function edit(name: string | null): void {
    control.forgetError()
    setStatus(null)
    setEdited(name)
  }

  async function change(name: string, body: VariableChange, done: string): Promise<boolean> {
    setStatus(null)
    const isSaved = await control.save(({ version }) =>
      api.sidebar.updateEnvironment({ ...call, body: { expected_version: version, name, ...body } }),
    )
    if (isSaved) setStatus(done)
    return isSaved
  }

  async function remove(name: string): Promise<void> {
    const done = 'Secret removed'
    if (await change(name, { value: null }, done)) return
    const failure = control.getSnapshot().error
    // It may be gone although no answer came, and the next try concerns what is there now.
    await control.load(undefined, { quiet: true })
    const left = control.getSnapshot().data?.variables
    if (!left || left.some((variable) => variable.name === name))
      throw new Error(failure ?? 'The secret could not be removed.')
    control.forgetError()
    setStatus(done)
  }

  if (!data) {
    if (error) return <LoadFailure error={error} onRetry={() => void control.load()} />
    return (
      <Text as="p" role="status" tone="muted">
        Loading secrets…
      </Text>
    )
  }
  return (
    <SettingsSection
      title="Environment variables"
      action={
        edited === null && (
          <Button variant="outline" size="compact" disabled={pending} onClick={() => edit('')}>
            Add variable
          </Button>
        )
      }
    >
      {error && !isExplained && <SaveFailure state={{ error, loading }} control={control} />}
      {edited !== null && (
        <SecretForm
          key={edited}
          name={edited}
          pending={pending}
          fieldErrors={fieldErrors}
          onCancel={() => edit(null)}
          onSave={async (name, value) => {
            if (await change(name, { value }, 'Secret saved')) setEdited(null)
          }}
        />
      )}
      {status && (
        <Text as="p" role="status" size="sm" tone="muted">
          {status}
        </Text>
      )}
      {data.variables.length === 0 && edited === null && (
        <EmptyState
          size="sm"
          icon={SquareLock}
          description="Secrets the agent’s computer can read, such as API keys."
        />
      )}
      {data.variables.map((variable) => (
        <VariableRow
          key={variable.name}
          variable={variable}
          disabled={pending}
          onReplace={() => edit(variable.name)}
          onRemove={() => remove(variable.name)}
          onLimit={(setup_only) =>
            void change(
              variable.name,
              { setup_only },
              setup_only ? 'Variable limited to setup' : 'Variable available to the agent',
            )
          }
        />
      ))}
    </SettingsSection>
  )
}

interface VariableRowProps {
  variable: Variable
  disabled: boolean
  onReplace: () => void
  onRemove: () => Promise<void>
  onLimit: (isSetupOnly: boolean) => void
}

function VariableRow({ variable: { name, setup_only }, disabled, onReplace, onRemove, onLimit }: VariableRowProps) {
  const switchId = useId()
  return (
    <div className="flex flex-col gap-2">
      <Text mono breakWords className="text-ui-compact">
        {name}
      </Text>
      <div className="flex items-center gap-2">
        <Switch
          tone="neutral"
          id={switchId}
          size="sm"
          aria-label={`${name}: setup only`}
          checked={setup_only}
          disabled={disabled}
          onCheckedChange={onLimit}
        />
        <label htmlFor={switchId} className="flex-1 py-1 text-ui-sm text-fg-muted">
          Setup only
        </label>
        <Button variant="ghost" size="compact" disabled={disabled} aria-label={`Replace ${name}`} onClick={onReplace}>
          Replace
        </Button>
        <ConfirmDialog
          tone="danger"
          trigger={
            <Button variant="ghost" size="compact" flush="end" disabled={disabled} aria-label={`Remove ${name}`}>
              Remove
            </Button>
          }
          title={`Remove ${name}?`}
          description="The value can’t be read again. You need it to add the variable anew."
          confirmLabel="Remove"
          onConfirm={onRemove}
        />
      </div>
    </div>
  )
}

interface SecretFormProps {
  name: string
  pending: boolean
  fieldErrors: Readonly<Record<string, readonly string[]>> | null
  onCancel: () => void
  onSave: (name: string, value: string) => Promise<void>
}

function SecretForm({ name: givenName, pending, fieldErrors, onCancel, onSave }: SecretFormProps) {
  const [name, setName] = useState(givenName)
  const [value, setValue] = useState('')
  // An empty field is no wish to have the old value gone.
  const isIncomplete = isBlank(name) || (givenName !== '' && value === '')
  return (
    <form
      autoComplete="off"
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        if (!isIncomplete) void onSave(name.trim(), value)
      }}
      className="flex flex-col gap-3"
    >
      <Field
        label="Environment name"
        description="Use uppercase letters, numbers and underscores. Runtime authentication names are reserved."
        error={fieldErrors?.name?.join(' ')}
      >
        <Input
          autoFocus={givenName === ''}
          required
          maxLength={128}
          placeholder="AWS_ACCESS_KEY_ID"
          spellCheck={false}
          value={name}
          readOnly={pending || givenName !== ''}
          onValueChange={setName}
          className="font-mono text-ui-compact"
        />
      </Field>
      <Field label="Secret value" error={fieldErrors?.value?.join(' ')}>
        <Input
          autoFocus={givenName !== ''}
          type="password"
          autoComplete="new-password"
          maxLength={32_768}
          value={value}
          readOnly={pending}
          onValueChange={setValue}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={pending} onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={isIncomplete}>
          {pending ? 'Saving…' : 'Save secret'}
        </Button>
      </div>
    </form>
  )
}
