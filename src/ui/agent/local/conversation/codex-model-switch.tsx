import { useState } from 'react'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { PillTrigger } from '#ui/base/kit/pill-trigger.tsx'
import { Popover, PopoverPopup, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { FailureText } from '#ui/base/kit/text.tsx'
import { type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { LocalRuntimeModelField } from '../settings/runtime-model-field.tsx'

export interface CodexModels {
  /** Asks which there are. */
  readonly client: LocalAgentClient
  readonly onChoose: (model: string) => void
}

export interface CodexModelSwitchProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord
  models: CodexModels
  disabled: boolean
}

/** Chooses the model of the next turns. */
export function CodexModelSwitch({ client, conversation, models, disabled }: CodexModelSwitchProps) {
  const { id: threadId, runtime, relaySourceId } = conversation
  const [isOpen, setIsOpen] = useState(false)
  const [chosen, setChosen] = useState<{ readonly id: string; readonly name: string } | null>(null)
  const change = useAction()
  const model = runtime.model ?? ''
  const label = (chosen?.id === model && chosen.name) || model || localRuntimeNames.codex
  const appServer = relaySourceId === undefined ? runtime.appServer : 'running'

  async function choose(id: string, name = id) {
    if (!id || !(await change.run(() => tell(client, 'setCodexModel', { threadId, model: id }), failure))) return
    setChosen({ id, name })
    models.onChoose(id)
    setIsOpen(false)
  }
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger
        disabled={disabled}
        render={<PillTrigger tone="plain" label={label} aria-label={`Codex model, ${label}`} />}
      />
      <PopoverPopup variant="composer" side="top" align="start" size="md" padding="md" aria-label="Codex model">
        <LocalRuntimeModelField
          key={appServer}
          runtime="codex"
          client={models.client}
          {...{ model, appServer }}
          disabled={disabled || change.pending}
          onModel={(id, name) => void choose(id, name)}
        />
        <FailureText>{change.error}</FailureText>
      </PopoverPopup>
    </Popover>
  )
}

const failure = 'The model could not be changed.'
