import { AgentAvatar, type AvatarAgent } from '#ui/base/avatars/agent-avatar.tsx'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { useShell } from '#ui/state/workspace-context.ts'
import { waitsForFirstStart } from '../centre-view.ts'

/** Stands in the conversation's place while the agent's computer starts for the first time. */
export function ComputerGettingReady({ agent }: { agent: AvatarAgent & { readonly name: string } }) {
  return (
    <EmptyState
      role="status"
      size="lg"
      media={<AgentAvatar agent={agent} motion="working" unlit={false} className="size-20" />}
      title={`Lighting ${agent.name}…`}
      description="Your Orlet’s computer is getting ready. This can take a minute, and it opens here when it’s done."
      className="transition-opacity duration-300 motion-safe:starting:opacity-0"
    />
  )
}

/** What the agent's computer is doing while its conversation shows. Announced once, by a line that is always there. */
export function ComputerStatus() {
  const text = useShell((snapshot) => {
    if (waitsForFirstStart(snapshot)) return 'Your Orlet’s computer is getting ready'
    return snapshot.conversation?.connection === 'updating' ? 'Your Orlet is being updated and restarted' : null
  })
  return (
    <>
      <VisuallyHidden role="status">{text}</VisuallyHidden>
      {text && (
        <div
          aria-hidden
          className="flex min-h-8 items-center gap-2 rounded-full bg-raised px-3 text-ui-compact text-fg-muted shadow-edge"
        >
          <DotGridSpinner />
          {text}
        </div>
      )}
    </>
  )
}
