import type { FormEvent } from 'react'
import { isBlank } from '#shared/checks.ts'
import type { LocalRoutine } from '#shared/local-agents/records.ts'
import { useKeptDraft } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Select, type SelectOption } from '#ui/base/kit/select.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'

export interface RoutinePlan {
  readonly threadId: string
  readonly text: string
  readonly intervalMinutes: number
}

const longestPrompt = 16_000
const longestInterval = 1440
const checkInPrompt =
  'Review the project and recent conversation for anything that needs my attention. Report specific changes or blockers. If there is nothing new, say so briefly.'

/** Null for what is no whole number of minutes up to a day. */
export function minutesOf(typed: string): number | null {
  const minutes = isBlank(typed) ? 0 : Number(typed)
  return Number.isInteger(minutes) && minutes >= 1 && minutes <= longestInterval ? minutes : null
}

interface RoutineDraft {
  readonly prompt: string
  readonly minutes: string
  readonly target: string
}

export interface RoutineFormProps {
  threadId: string
  /** What the person writes stays for as long as it is there. */
  keptBy: object
  /** Null for a new one. */
  routine: LocalRoutine | null
  /** The person has just asked to edit it. */
  takesFocus: boolean
  /** The conversations that it can move to. */
  conversations: readonly SelectOption<string>[]
  isBusy: boolean
  onSave: (plan: RoutinePlan, forget: () => void) => void
  onCancel: () => void
}

/** Its host keys it by the routine, and has it `forget` what is saved. */
export function RoutineForm({
  threadId,
  keptBy,
  routine,
  takesFocus,
  conversations,
  isBusy,
  onSave,
  onCancel,
}: RoutineFormProps) {
  const { draft, change, forget } = useKeptDraft<RoutineDraft>(
    keptBy,
    `routine:${threadId}/${routine?.id ?? ''}`,
    () => ({
      prompt: routine?.text ?? '',
      minutes: String(routine?.intervalMinutes ?? 60),
      target: routine?.threadId ?? threadId,
    }),
  )
  const { prompt, target } = draft
  const minutes = minutesOf(draft.minutes)
  const canSave = !isBlank(prompt) && minutes !== null

  function submit(event: FormEvent) {
    event.preventDefault()
    if (canSave && !isBusy) onSave({ threadId: target, text: prompt, intervalMinutes: minutes }, forget)
  }

  return (
    <form
      aria-label={routine ? 'Edit routine' : 'New routine'}
      onSubmit={submit}
      className="mx-2 flex flex-col gap-3 border-t border-line pt-4"
    >
      <Field label="Prompt">
        <Textarea
          autoFocus={takesFocus}
          maxLength={longestPrompt}
          minRows={2}
          maxRows={12}
          value={prompt}
          onValueChange={(next) => change({ prompt: next })}
        />
      </Field>
      <Field
        label="Repeat every (minutes)"
        orientation="horizontal"
        className="has-[>[data-field-content]]:items-center"
      >
        <Input
          type="number"
          min={1}
          max={longestInterval}
          value={draft.minutes}
          invalid={minutes === null}
          onValueChange={(next) => change({ minutes: next })}
          className="w-20"
        />
      </Field>
      {routine && conversations.length > 1 && (
        <Field label="Conversation">
          <Select block options={conversations} value={target} onValueChange={(next) => change({ target: next })} />
        </Field>
      )}
      <div className="flex flex-wrap items-center justify-between gap-2">
        {routine ? (
          <Button
            variant="ghost"
            size="compact"
            flush="start"
            onClick={() => {
              forget()
              onCancel()
            }}
          >
            Cancel
          </Button>
        ) : (
          <Button
            variant="ghost"
            size="compact"
            flush="start"
            disabled={isBusy || prompt !== ''}
            onClick={() => change({ prompt: checkInPrompt })}
          >
            Use check-in prompt
          </Button>
        )}
        <Button type="submit" variant="primary" size="compact" busy={isBusy} disabled={!canSave}>
          {routine ? 'Save routine' : 'Add routine'}
        </Button>
      </div>
    </form>
  )
}
