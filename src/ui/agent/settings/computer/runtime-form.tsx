import { type FormEvent, useState } from 'react'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import type { RecordControl, RecordState } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Checkbox } from '#ui/base/kit/checkbox.tsx'
import { ComputerProfileMark } from '#ui/base/kit/icons/platform-mark.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RuntimeSettings } from '#ui/state/api/computer-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import {
  macMemory,
  macStatus,
  memoryChoices,
  memoryLabel,
  profileOptions,
  type RuntimeProfile,
} from './runtime-choices.ts'
import { SaveFailure } from './save-failure.tsx'

export interface RuntimeFormProps {
  state: RecordState<RuntimeSettings>
  control: RecordControl<RuntimeSettings>
  onSaved: (message: string) => void
}

/** What kind of computer the agent works on, and how large it is. */
export function RuntimeForm({ state, control, onSaved }: RuntimeFormProps) {
  const { data, pending, fieldErrors } = state
  const { api, call } = usePanelAgent()
  /** What the person has chosen and not saved. */
  const [chosen, setChosen] = useState<{ readonly profile?: RuntimeProfile; readonly memory?: number }>({})
  const [isAcknowledged, setIsAcknowledged] = useState(false)
  if (!data) return null

  const options = profileOptions(data).map((option) => ({
    ...option,
    icon: <ComputerProfileMark mac={option.value === 'macos'} />,
  }))
  const profile = chosen.profile ?? data.profile
  const memory = chosen.memory ?? data.memory_mb
  const isMac = profile === 'macos'
  const isChanged = profile !== data.profile || memory !== data.memory_mb
  const disabled = pending || !data.can_manage
  const isExplained = Boolean(fieldErrors?.profile ?? (!isMac && fieldErrors?.memory_mb))

  const choose = (next: RuntimeProfile) => {
    const { memory: chosenMemory } = chosen
    // The memory of a Mac is fixed, and no other computer is offered with it.
    if (next === 'macos') setChosen({ profile: next, memory: macMemory })
    else setChosen({ profile: next, ...(chosenMemory && profile !== 'macos' && { memory: chosenMemory }) })
  }
  const cancel = () => {
    control.forgetError()
    setChosen({})
    setIsAcknowledged(false)
  }

  async function save(event: FormEvent) {
    event.preventDefault()
    if (!isChanged || !isAcknowledged) return
    const isSaved = await control.save(({ version }) =>
      api.sidebar.updateRuntime({
        ...call,
        body: {
          expected_version: version,
          memory_mb: memory,
          ...(profile !== 'custom' && { profile }),
          acknowledge_reset: true,
        },
      }),
    )
    if (!isSaved) {
      // It was probably changed all the same, and the next change is a decision of its own.
      if (control.getSnapshot().data?.version !== data?.version) setIsAcknowledged(false)
      return
    }
    cancel()
    onSaved('Sandbox runtime updated')
  }

  return (
    <form onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
      {data.available_profiles.length === 0 ? (
        <Text as="p" tone="muted">
          {data.provider === 'namespace'
            ? 'This computer is configured in Namespace.'
            : 'Choose Quillmar managed in Machine profile to configure Linux here.'}
        </Text>
      ) : (
        <>
          <Field label="Kind" error={fieldErrors?.profile?.join(' ')}>
            <Select
              block
              options={options}
              value={(profile as RuntimeProfile | null) ?? null}
              disabled={disabled}
              onValueChange={choose}
            />
          </Field>
          {!isMac && (
            <Field
              label="Memory"
              description="Changing it restarts the computer."
              error={fieldErrors?.memory_mb?.join(' ')}
            >
              <Select
                block
                options={memoryChoices(data.memory_mb).map((size) => ({
                  value: String(size),
                  label: memoryLabel(size),
                }))}
                value={memory === null ? null : String(memory)}
                disabled={disabled}
                onValueChange={(size) => setChosen({ ...chosen, memory: Number(size) })}
              />
            </Field>
          )}
        </>
      )}
      {isMac && (
        <Text as="p" size="sm" tone="muted">
          6 cores · 14 GB. Setup takes a few minutes. This Mac has a separate workspace and expires after 8 hours; push
          or export work before then.
        </Text>
      )}
      {data.profile === 'macos' && (
        <Text as="p" role="status" size="sm" tone={data.state === 'failed' ? 'danger' : 'muted'}>
          {macStatus(data.state)}
        </Text>
      )}
      {!isExplained && <SaveFailure state={state} control={control} />}
      {isChanged && (
        <>
          <label className="flex cursor-pointer items-start gap-2 text-ui-md">
            <Checkbox checked={isAcknowledged} disabled={disabled} onCheckedChange={setIsAcknowledged} />
            I’ve stopped active work. Files outside a persistent volume may be lost.
          </label>
          <div className="flex justify-end gap-2">
            <Button variant="ghost" size="compact" disabled={pending} onClick={cancel}>
              Cancel
            </Button>
            <Button
              type="submit"
              variant="primary"
              size="compact"
              busy={pending}
              disabled={!isAcknowledged || disabled}
            >
              {pending ? 'Updating…' : 'Save changes'}
            </Button>
          </div>
        </>
      )}
    </form>
  )
}

/** Gives the agent a new computer in the place of its own. */
export function ResetSandbox({ control, onSaved }: Pick<RuntimeFormProps, 'control' | 'onSaved'>) {
  const { api, call } = usePanelAgent()
  const [isConfirmed, setIsConfirmed] = useState(false)

  async function reset() {
    if (!isConfirmed) throw new Error('Confirm first that the files may be deleted.')
    const before = control.getSnapshot().data?.version
    const isReset = await control.save(({ version }) =>
      api.sidebar.resetRuntime({
        ...call,
        body: { expected_version: version, acknowledge_data_loss: true },
      }),
    )
    if (!isReset) {
      // Refused because it has changed, it is so until it is read again.
      if (control.getSnapshot().data?.version === before) await control.load(undefined, { quiet: true })
      const { data, error } = control.getSnapshot()
      if (data && data.version !== before) {
        // Another press would delete the files of the new computer, and is a decision of its own.
        setIsConfirmed(false)
        // The form behind shows it as it is now.
        control.forgetError()
        throw new Error('The sandbox has changed since. It may have been reset already.')
      }
      throw new Error(error ?? 'The sandbox could not be reset.')
    }
    onSaved('Sandbox reset to defaults')
  }

  return (
    <ConfirmDialog
      tone="danger"
      trigger={
        <Button variant="outline" size="compact">
          Reset sandbox
        </Button>
      }
      title="Reset sandbox to defaults?"
      description="The agent gets a new computer with the default size. Its files are deleted."
      confirmLabel="Delete files and reset"
      pendingLabel="Resetting…"
      onOpenChange={() => setIsConfirmed(false)}
      onConfirm={reset}
    >
      <label className="flex cursor-pointer items-start gap-2 text-ui-md">
        <Checkbox checked={isConfirmed} onCheckedChange={setIsConfirmed} />
        I understand that the files on this computer will be lost.
      </label>
    </ConfirmDialog>
  )
}
