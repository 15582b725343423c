import { type ReactElement, type ReactNode, useState } from 'react'
import { Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { Speed } from '#ui/state/delivery/types.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { createModelDefaultSaver, type SaveDefaultModel } from './default-saver.ts'
import { ModelPicker } from './picker/model-picker.tsx'
import { usePlanControl } from './plans/use-plan-control.ts'
import type { ModelState } from './selection.ts'

const savers = new WeakMap<ApiClient, SaveDefaultModel>()

export interface ModelChoiceProps {
  organizationId: string
  agentId: string
  model: ModelState
  speed: Speed
  disabled: boolean
  trigger: ReactElement
  defaultOpen: boolean
  /** Stands after the button. */
  children: ReactNode
}

/** Changes which model answers in the open conversation. */
export function ModelChoice({ organizationId, agentId, model, children, ...props }: ModelChoiceProps) {
  const { workspace, api } = useWorkspace()
  const plans = usePlanControl(organizationId, agentId)
  const canManage = useShell(({ page }) => page?.selected_agent?.can_manage === true)
  const [isUnsaved, setIsUnsaved] = useState(false)
  return (
    <>
      <ModelPicker
        {...model}
        {...props}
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
      {children}
      {isUnsaved && (
        <Text role="status" size="sm" tone="muted" truncate title="It still applies to this conversation.">
          Not saved as the agent default
        </Text>
      )}
    </>
  )
}
