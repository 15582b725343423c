import { type FormEvent, useState } from 'react'
import type { RecordControl, RecordState } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { MachineProfile } from '#ui/state/api/computer-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { SaveFailure } from './save-failure.tsx'

const managed = 'managed'

export interface MachineFormProps {
  state: RecordState<MachineProfile>
  control: RecordControl<MachineProfile>
  onSaved: () => void
  onFailed: () => void
}

/** Whose machine the agent works on: one of the service, or of an account that the organization connected. */
export function MachineForm({ state, control, onSaved, onFailed }: MachineFormProps) {
  const { data, pending } = state
  const { api, call } = usePanelAgent()
  const [chosen, setChosen] = useState<string | null>(null)
  if (!data) return null
  const { selection, integrations } = data
  const current = selection?.integration_id ?? managed
  const value = chosen ?? current
  const isChanged = value !== current

  async function save(event: FormEvent) {
    event.preventDefault()
    const isSaved = await control.save((profile) =>
      api.sandboxes.select({
        ...call,
        body: {
          integration_id: value === managed ? null : value,
          expected_generation: profile.selection?.generation ?? 0,
        },
      }),
    )
    if (!isSaved) return onFailed()
    setChosen(null)
    onSaved()
  }

  function cancel() {
    control.forgetError()
    setChosen(null)
  }

  return (
    <form onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
      <Field label="Machine profile">
        <Select
          block
          value={value}
          disabled={pending || !data.can_manage}
          options={[
            { value: managed, label: 'Quillmar managed' },
            ...integrations.map(({ id, name, enabled }) => ({
              value: id,
              label: enabled === false ? `${name} · Disconnected` : name,
              disabled: enabled === false,
            })),
          ]}
          onValueChange={setChosen}
        />
      </Field>
      <SaveFailure state={state} control={control} />
      {isChanged && (
        <>
          <Callout
            tone="warning"
            description="Each machine profile has a separate workspace. Files are not copied to the new one."
          />
          <div className="flex justify-end gap-2">
            <Button variant="ghost" size="compact" disabled={pending} onClick={cancel}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" size="compact" busy={pending}>
              {pending ? 'Saving…' : 'Save machine profile'}
            </Button>
          </div>
        </>
      )}
      {selection?.workspace_key && (
        <Field label="Current workspace key">
          <Input readOnly value={selection.workspace_key} className="font-mono text-ui-compact" />
        </Field>
      )}
      {selection?.remote_id && (
        <Field label="Provider machine ID">
          <Input readOnly value={selection.remote_id} className="font-mono text-ui-compact" />
        </Field>
      )}
      {selection?.status && (
        <Text as="p" size="sm" tone="muted">
          Allocation: {selection.status}.
        </Text>
      )}
    </form>
  )
}
