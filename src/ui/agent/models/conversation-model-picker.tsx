import { useState } from 'react'
import { Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { ModelChoice } from '#ui/state/api/records.ts'
import type { ModelPolicy } from '#ui/state/delivery/types.ts'
import { useComposerState, useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { createModelDefaultSaver, type SaveDefaultModel } from './default-saver.ts'
import { ModelPicker } from './picker/model-picker.tsx'
import { usePlanControl } from './plans/use-plan-control.ts'

const platformDefault: ModelPolicy = { mode: 'platform_default' }
const noChoices: readonly ModelChoice[] = []

const savers = new WeakMap<ApiClient, SaveDefaultModel>()

export interface ConversationModelPickerProps {
  organizationId: string
  agentId: string
  disabled: boolean
}

/** Which model answers in the open conversation. It belongs to one agent, so its host gives it the agent as `key`. */
export function ConversationModelPicker({ organizationId, agentId, disabled }: ConversationModelPickerProps) {
  const { workspace, api } = useWorkspace()
  const plans = usePlanControl(organizationId, agentId)
  const choices = useShell(({ page }) => page?.model_choices) ?? noChoices
  const canManage = useShell(({ page }) => page?.selected_agent?.can_manage === true)
  const policy = useComposerState((snapshot) => snapshot.modelPolicy) ?? platformDefault
  const speed = useComposerState((snapshot) => snapshot.speed) ?? 'regular'
  const currentModel = useShell(({ conversation }) => conversation?.conversation.model ?? null)
  const defaultModel = useShell(({ conversation }) => conversation?.conversation.default_model ?? null)
  const [isUnsaved, setIsUnsaved] = useState(false)
  return (
    <>
      <ModelPicker
        choices={choices}
        policy={policy}
        currentModel={currentModel}
        defaultModel={defaultModel}
        speed={speed}
        disabled={disabled}
        plans={plans}
        onChange={(selection) => {
          workspace.setComposer(agentId, (values) => ({ ...values, modelPolicy: selection }))
          setIsUnsaved(false)
          if (!canManage) return
          const save = savers.getOrInsertComputed(api, () => createModelDefaultSaver(api.sidebar))
          save(
            { organizationId, agentId },
            {
              selection,
              saved: () => void workspace.refresh(),
              failed: () => setIsUnsaved(true),
            },
          )
        }}
        onSpeedChange={(next) => workspace.setComposer(agentId, (values) => ({ ...values, speed: next }))}
      />
      {isUnsaved && (
        <Text role="status" size="sm" tone="muted" truncate title="It still applies to this conversation.">
          Not saved as the agent default
        </Text>
      )}
    </>
  )
}
