import { useState } from 'react'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { type PlanProvider, sourceNames } from '../providers.ts'
import type { PlanControl } from '../plans/use-plan-control.ts'
import { createSaveQueue } from '../save-queue.ts'
import { effortLabel } from '../selection.ts'
import { EffortControl } from './effort-control.tsx'

export interface PlanEffortProps {
  provider: PlanProvider
  plans: PlanControl
  disabled: boolean
}

/** The effort of a model that a personal plan pays for. It is changed at the service, so only once the thumb is let go. */
export function PlanEffort({ provider, plans: { data, pending, controller }, disabled }: PlanEffortProps) {
  const [preview, setPreview] = useState<{ readonly model: string; readonly level: string } | null>(null)
  const [hasFailed, setHasFailed] = useState(false)
  const [queue] = useState(() =>
    createSaveQueue<{ readonly model: string; readonly level: string }>({
      save: ({ model, level }) => controller.select(provider, model, level),
      onIdle(succeeded) {
        setPreview(null)
        setHasFailed(!succeeded)
      },
    }),
  )
  const selection = data?.selection?.provider === provider ? data.selection : null
  const model = data?.models?.find(({ id }) => id === selection?.model)
  const current = selection?.reasoning ?? model?.default_reasoning ?? ''
  if (!model || model.reasoning.length === 0) {
    return (
      <div className="text-center">
        <Text as="p" weight="medium">
          {selection?.reasoning ? effortLabel(selection.reasoning) : 'Plan default'}
        </Text>
        <Text as="p" size="sm" tone="muted">
          {pending || !data ? 'Loading effort levels…' : `Effort follows your ${sourceNames[provider]} plan.`}
        </Text>
      </div>
    )
  }
  return (
    <>
      <EffortControl
        levels={model.reasoning}
        effort={preview?.model === model.id ? preview.level : current}
        defaultEffort={model.default_reasoning ?? null}
        disabled={disabled || (pending && !queue.isBusy)}
        onChange={(level) => setPreview({ model: model.id, level })}
        onCommit={(level) => {
          setHasFailed(false)
          if (!pending || queue.isBusy) queue.request({ model: model.id, level })
        }}
      />
      {hasFailed && <FailureText>Couldn’t change the plan. Try again.</FailureText>}
    </>
  )
}
