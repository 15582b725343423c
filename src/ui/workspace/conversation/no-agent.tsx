import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AgentSummary } from '#ui/state/api/records.ts'
import { useComposerState, useWorkspace } from '#ui/state/workspace-context.ts'

/** Stands for the agent that is not there yet. */
const unborn = { id: 'first', avatar: { shape: 'star' } }

export interface NoAgentProps {
  /** There is none to choose. */
  isFirst: boolean
  /** The one that was open before. */
  last: AgentSummary | null
}

/** What stands in the place of a conversation while no agent is chosen. */
export function NoAgent({ isFirst, last }: NoAgentProps) {
  const { workspace } = useWorkspace()
  // Whoever loses access to an agent amid a message still has what they wrote.
  const written = useComposerState(({ text }) => text.trim())
  return (
    <EmptyState
      size="lg"
      media={isFirst && <AgentAvatar agent={unborn} unlit className="size-14" />}
      title={isFirst ? 'Create your first Orlet' : 'Choose an Orlet'}
      description={
        isFirst
          ? 'Orlets are always-on agents that work for you and your team.'
          : 'Select an Orlet to continue your conversation.'
      }
      actions={
        isFirst && (
          <Button variant="primary" onClick={() => workspace.showCreation()}>
            Light your first Orlet
          </Button>
        )
      }
    >
      {last && written && (
        <div className="max-h-60 max-w-96 overflow-y-auto rounded-lg border border-line px-3 py-2 text-start">
          <Text as="p" size="sm" tone="muted">
            What you were writing to {last.name}:
          </Text>
          <Text as="p" breakWords className="whitespace-pre-wrap">
            {written}
          </Text>
        </div>
      )}
    </EmptyState>
  )
}
