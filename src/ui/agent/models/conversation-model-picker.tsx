import { memo, useId, useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import type { ModelChoice } from '#ui/state/api/records.ts'
import type { ModelPolicy } from '#ui/state/delivery/types.ts'
import { useComposerState, useShell } from '#ui/state/workspace-context.ts'
import { ModelButton, SpeedMark } from './picker/model-button.tsx'
import { activeModel, type ModelState } from './selection.ts'

const useModelChoice = lateCode(() => import('./model-choice.tsx'))

const platformDefault: ModelPolicy = { mode: 'platform_default' }
const noChoices: readonly ModelChoice[] = []

export interface ConversationModelPickerProps {
  organizationId: string
  agentId: string
  disabled: boolean
}

/** Which model answers in the open conversation. It belongs to one agent, so its host gives it the agent as `key`. */
export const ConversationModelPicker = memo(function ConversationModelPicker({
  organizationId,
  agentId,
  disabled,
}: ConversationModelPickerProps) {
  const model: ModelState = {
    choices: useShell(({ page }) => page?.model_choices) ?? noChoices,
    policy: useComposerState((snapshot) => snapshot.modelPolicy) ?? platformDefault,
    currentModel: useShell(({ conversation }) => conversation?.conversation.model ?? null),
    defaultModel: useShell(({ conversation }) => conversation?.conversation.default_model ?? null),
  }
  const speed = useComposerState((snapshot) => snapshot.speed) ?? 'regular'
  const shownSpeed = activeModel(model).plan ? 'regular' : speed
  const [isAsked, setIsAsked] = useState(false)
  const choice = useModelChoice(isAsked)
  const id = useId()
  const button = (
    <ModelButton
      model={model}
      speed={shownSpeed}
      disabled={disabled}
      data-picker={id}
      onClick={choice ? undefined : () => setIsAsked(true)}
      // The choice brings a button of its own, which takes over the keyboard.
      autoFocus={document.activeElement?.getAttribute('data-picker') === id}
    />
  )
  const mark = <SpeedMark speed={shownSpeed} />
  if (!choice) {
    return (
      <>
        {button}
        {mark}
      </>
    )
  }
  return (
    <choice.ModelChoice {...{ organizationId, agentId, model, speed, disabled }} trigger={button} defaultOpen={isAsked}>
      {mark}
    </choice.ModelChoice>
  )
})
