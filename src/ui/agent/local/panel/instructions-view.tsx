import { useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import type { HeldText } from '#ui/base/common/held-text.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { AgentInstructionsForm } from '../../settings/instructions.tsx'
import { longestInstructions } from '../settings/use-agent-draft.ts'

export interface LocalInstructionsViewProps {
  saved: string
  held: HeldText
}

export function LocalInstructionsView({ saved, held }: LocalInstructionsViewProps) {
  const { text, error, pending, saved: isSaved } = useSyncExternalStore(held.subscribe, held.getSnapshot)
  return (
    <>
      <AgentInstructionsForm
        canManage
        maxLength={longestInstructions}
        text={text ?? saved}
        dirty={text !== null && text !== saved}
        pending={pending}
        saved={isSaved}
        error={error ? errorText(error, 'Could not save instructions.') : undefined}
        onChange={held.setText}
        onSave={() => void held.save()}
        onDiscard={() => void held.discard()}
      />
      <Text as="p" size="sm" tone="muted">
        New conversations use these instructions.
      </Text>
    </>
  )
}
