import { useState } from 'react'
import { useKeptDraft } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { EventTrigger } from '#ui/state/api/workflow-records.ts'
import { eventAction, type EventDraft, eventDraft, eventSave, type TriggerChange } from './change-bodies.ts'
import type { ChangeResult } from './control.ts'
import { fieldError, TextField } from './run-limits.tsx'
import type { TriggerSectionProps } from './schedules.tsx'
import { TriggerEditor } from './trigger-editor.tsx'
import { AutomationSection, TriggerActions, TriggerBox } from './trigger-parts.tsx'

/** Which editor is open: that of a trigger by its id, or the one for a new trigger. */
type Editing = { readonly id: string | null } | null

/** What happens elsewhere and starts an automation. */
export function EventTriggerList({ automation, keptBy, busy, errors, onClearErrors, onChange }: TriggerSectionProps) {
  const [chosen, setChosen] = useState<Editing>(null)
  const { event_triggers: triggers, can_manage_events: canManage } = automation
  const edited = triggers.find(({ id }) => id === chosen?.id) ?? null
  const isEditing = canManage && chosen !== null && (chosen.id === null || edited !== null)
  const edit = (next: Editing) => {
    onClearErrors()
    setChosen(next)
  }
  const change = async (body: TriggerChange) => {
    const result = await onChange(body)
    if (result.ok) setChosen(null)
    return result
  }
  if (isEditing) {
    return (
      // The same section as of the list, so that the keyboard goes on from there.
      <AutomationSection title="Event triggers">
        <EventTriggerEditor
          key={edited?.id ?? ''}
          {...{ automation, keptBy, busy, errors }}
          trigger={edited}
          onSave={change}
          onCancel={() => edit(null)}
        />
      </AutomationSection>
    )
  }
  return (
    <AutomationSection title="Event triggers">
      {triggers.length === 0 && <Text tone="muted">No event triggers.</Text>}
      {triggers.map((trigger) => (
        <EventRow
          key={trigger.id}
          trigger={trigger}
          canEdit={canManage}
          disabled={busy}
          onEdit={() => edit({ id: trigger.id })}
          onChange={change}
        />
      ))}
      {canManage && (
        <Button
          size="compact"
          className="self-start"
          disabled={busy}
          focusableWhenDisabled
          onClick={() => edit({ id: null })}
        >
          Add event trigger
        </Button>
      )}
    </AutomationSection>
  )
}

interface EventRowProps {
  trigger: EventTrigger
  canEdit: boolean
  disabled: boolean
  onEdit: () => void
  onChange: (change: TriggerChange) => Promise<ChangeResult>
}

function EventRow({ trigger, canEdit, disabled, onEdit, onChange }: EventRowProps) {
  const { subscription_key: key, paused, version_number, daily_limit } = trigger
  const facts = [
    paused ? 'Paused' : 'Active',
    `Version ${version_number}`,
    daily_limit !== undefined && daily_limit !== null && `Up to ${daily_limit} events a day`,
  ]
  return (
    <TriggerBox
      label={`Event ${key}`}
      title={key}
      lines={[facts.filter(Boolean).join(' · ')]}
      actions={
        <TriggerActions
          noun="event"
          fullNoun="event trigger"
          loss="This subscription will stop receiving events."
          {...{ trigger, canEdit, disabled, onEdit }}
          onAct={(action) => onChange(eventAction(action, trigger))}
        />
      }
    />
  )
}

interface EventTriggerEditorProps extends Pick<TriggerSectionProps, 'automation' | 'keptBy' | 'busy' | 'errors'> {
  trigger: EventTrigger | null
  onSave: (change: TriggerChange) => Promise<ChangeResult>
  onCancel: () => void
}

function EventTriggerEditor(props: EventTriggerEditorProps) {
  const { automation, trigger, onCancel } = props
  const taken = new Set(automation.event_triggers.map(({ subscription_key: key }) => key))
  const free = automation.event_subscriptions.map(({ key }) => key).filter((key) => !taken.has(key))
  if (trigger || free.length > 0) return <EventTriggerForm {...props} free={free} />
  return (
    <section aria-label="Add event trigger" className="flex flex-col items-start gap-2">
      <Text as="p" tone="muted">
        No available subscriptions. Ask the agent to add an event subscription first.
      </Text>
      <Button size="compact" onClick={onCancel}>
        Back to event triggers
      </Button>
    </section>
  )
}

/** `free`: the subscriptions that have no trigger yet. */
function EventTriggerForm(props: EventTriggerEditorProps & { free: readonly string[] }) {
  const { automation, keptBy, trigger, free, busy, errors, onSave, onCancel } = props
  const { revision } = automation
  const { draft, change, forget } = useKeptDraft<EventDraft>(
    keptBy,
    `event:${automation.id}:${trigger?.id ?? ''}`,
    () => eventDraft(trigger, free[0]),
    trigger?.revision,
  )
  // One that somebody else has taken since stays chosen, and its save says so.
  const offered = free.includes(draft.subscriptionKey) ? free : [draft.subscriptionKey, ...free]
  return (
    <TriggerEditor
      label="Edit event trigger"
      title="Event trigger"
      note={`Saving starts version ${revision} on future events. Existing runs keep their original version.`}
      inputsLabel="Event inputs (JSON)"
      saveLabel="Save event trigger"
      cancelLabel="Cancel event edit"
      isNew={!trigger}
      {...{ automation, draft, change, forget, errors, busy, onSave, onCancel }}
      changeWith={(input) => eventSave(automation, trigger, draft, input)}
    >
      {trigger ? (
        <Text as="p" breakWords>
          {trigger.subscription_key}
        </Text>
      ) : (
        <Field label="Event subscription" error={fieldError(errors, 'subscription_key')}>
          <Select
            block
            options={offered.map((key) => ({ value: key, label: key }))}
            value={draft.subscriptionKey}
            disabled={busy}
            onValueChange={(subscriptionKey) => change({ subscriptionKey })}
          />
        </Field>
      )}
      <TextField
        label="Daily event limit"
        type="number"
        min={0}
        step={1}
        error={fieldError(errors, 'daily_limit')}
        value={draft.dailyLimit}
        disabled={busy}
        onChange={(dailyLimit) => change({ dailyLimit })}
      />
    </TriggerEditor>
  )
}
