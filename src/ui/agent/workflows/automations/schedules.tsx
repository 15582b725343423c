import { useState } from 'react'
import type { FieldErrors } from '#shared/api-error.ts'
import { useKeptDraft } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Automation, AutomationSchedule } from '#ui/state/api/workflow-records.ts'
import { scheduleAction, type ScheduleDraft, scheduleDraft, scheduleSave, type TriggerChange } from './change-bodies.ts'
import type { ChangeResult } from './control.ts'
import { fieldError, TextField } from './run-limits.tsx'
import { TriggerEditor } from './trigger-editor.tsx'
import { AutomationSection, TriggerActions, TriggerBox } from './trigger-parts.tsx'

export interface TriggerSectionProps {
  automation: Automation
  /** Lives as long as the person is signed in, and with it what they have begun to write. */
  keptBy: object | undefined
  busy: boolean
  errors: FieldErrors | null
  onClearErrors: () => void
  onChange: (change: TriggerChange) => Promise<ChangeResult>
}

/** Which editor is open: that of a schedule by its key, or the one for a new schedule. */
type Editing = { readonly key: string | null } | null

/** When an automation runs by itself. */
export function ScheduleList({ automation, keptBy, busy, errors, onClearErrors, onChange }: TriggerSectionProps) {
  const [chosen, setChosen] = useState<Editing>(null)
  const { schedules, can_schedule: canSchedule } = automation
  const exists = chosen?.key === null || schedules.some(({ key }) => key === chosen?.key)
  const editing = canSchedule && exists ? chosen : null
  const edit = (next: Editing) => {
    onClearErrors()
    setChosen(next)
  }
  const change = async (body: TriggerChange) => {
    const result = await onChange(body)
    if (result.ok) setChosen(null)
    return result
  }
  const editorOf = (schedule: AutomationSchedule | null) => (
    <ScheduleEditor
      key={schedule?.key ?? ''}
      {...{ automation, keptBy, schedule, busy, errors }}
      onSave={change}
      onCancel={() => edit(null)}
    />
  )
  return (
    <AutomationSection title="Schedules">
      {schedules.map((schedule) =>
        editing?.key === schedule.key ? (
          editorOf(schedule)
        ) : (
          <ScheduleRow
            key={schedule.id}
            schedule={schedule}
            canEdit={canSchedule}
            disabled={busy || editing !== null}
            onEdit={() => edit({ key: schedule.key })}
            onChange={change}
          />
        ),
      )}
      {editing?.key === null ? (
        editorOf(null)
      ) : (
        <>
          {schedules.length === 0 && <Text tone="muted">No schedules.</Text>}
          {canSchedule && (
            <Button
              size="compact"
              className="self-start"
              disabled={busy || editing !== null}
              focusableWhenDisabled
              onClick={() => edit({ key: null })}
            >
              Add schedule
            </Button>
          )}
        </>
      )}
    </AutomationSection>
  )
}

function timingText({ schedule: { type, seconds, expression, timezone } }: AutomationSchedule): string {
  if (type === 'cron') return `${expression ?? ''} (${timezone ?? ''})`
  return `Every ${Number(((seconds ?? 0) / 60).toFixed(2))} minutes`
}

interface ScheduleRowProps {
  schedule: AutomationSchedule
  canEdit: boolean
  disabled: boolean
  onEdit: () => void
  onChange: (change: TriggerChange) => Promise<ChangeResult>
}

function ScheduleRow({ schedule, canEdit, disabled, onEdit, onChange }: ScheduleRowProps) {
  const { key, paused, version_number } = schedule
  return (
    <TriggerBox
      label={key === 'primary' ? 'Schedule' : `Schedule ${key}`}
      title={key}
      lines={[`${paused ? 'Paused' : 'Active'} · Version ${version_number}`, timingText(schedule)]}
      actions={
        <TriggerActions
          noun="schedule"
          loss="Future scheduled runs will stop."
          {...{ canEdit, disabled, onEdit }}
          trigger={schedule}
          onAct={(action) => onChange(scheduleAction(action, schedule))}
        />
      }
    />
  )
}

const frequencies = [
  { value: 'interval', label: 'Interval' },
  { value: 'cron', label: 'Cron' },
] as const

interface ScheduleEditorProps extends Pick<TriggerSectionProps, 'automation' | 'keptBy' | 'busy' | 'errors'> {
  schedule: AutomationSchedule | null
  onSave: (change: TriggerChange) => Promise<ChangeResult>
  onCancel: () => void
}

function ScheduleEditor({ automation, keptBy, schedule, busy, errors, onSave, onCancel }: ScheduleEditorProps) {
  const { draft, change, forget } = useKeptDraft<ScheduleDraft>(
    keptBy,
    `schedule:${automation.id}:${schedule?.key ?? ''}`,
    () => scheduleDraft(schedule, automation.schedules),
    schedule?.revision,
  )
  const scheduleError = fieldError(errors, 'schedule')
  return (
    <TriggerEditor
      label="Edit schedule"
      title={schedule ? `Edit ${schedule.key}` : 'Add schedule'}
      note={`Saving schedules version ${automation.revision}. Existing runs keep their original version.`}
      inputsLabel="Inputs (JSON)"
      saveLabel="Save schedule"
      cancelLabel="Cancel schedule edit"
      isNew={!schedule}
      {...{ automation, draft, change, forget, errors, busy, onSave, onCancel }}
      changeWith={(input) => scheduleSave(automation, schedule, draft, input)}
    >
      {!schedule && (
        <TextField
          label="Schedule name"
          description="Use lowercase letters, numbers, hyphens or underscores."
          required
          maxLength={64}
          pattern="[a-z][a-z0-9_\-]{0,63}"
          value={draft.key}
          disabled={busy}
          onChange={(key) => change({ key })}
        />
      )}
      <Field label="Frequency" error={scheduleError}>
        <SegmentedControl
          options={frequencies}
          value={draft.type}
          disabled={busy}
          onValueChange={(type) => change({ type })}
        />
      </Field>
      {draft.type === 'interval' ? (
        <TextField
          label="Every (minutes)"
          type="number"
          min={0}
          step="any"
          required
          error={scheduleError}
          value={draft.minutes}
          disabled={busy}
          onChange={(minutes) => change({ minutes })}
        />
      ) : (
        <>
          <TextField
            label="Cron expression"
            required
            error={scheduleError}
            value={draft.expression}
            disabled={busy}
            onChange={(expression) => change({ expression })}
          />
          <TextField
            label="Time zone"
            required
            value={draft.timezone}
            disabled={busy}
            onChange={(timezone) => change({ timezone })}
          />
        </>
      )}
      <TextField
        label="Report to conversation"
        required
        error={fieldError(errors, 'conversation_id')}
        value={draft.conversationId}
        disabled={busy}
        onChange={(conversationId) => change({ conversationId })}
      />
    </TriggerEditor>
  )
}
