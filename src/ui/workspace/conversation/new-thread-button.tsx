import { useLayoutEffect, useSyncExternalStore } from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { threadToOpen } from '#ui/agent/threads/thread-requests.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { MessageSquarePlus } from '#ui/base/kit/icons/registry.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useHostedCodex } from '../hosted-codex/hosted-codex.ts'
import { openThreads } from '../side-panel/open-threads.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'

const useNewThreadForm = lateCode(async () => {
  const [{ NewThreadPopover }, { threadStarterFor }] = await Promise.all([
    import('#ui/agent/threads/new-thread/new-thread-popover.tsx'),
    import('#ui/agent/threads/new-thread/thread-starter.ts'),
  ])
  return { NewThreadPopover, threadStarterFor }
})

/** Whether the form for a new thread stands below its button. The command menu opens it too. */
export const newThreadForm = createSnapshotStore(false)

/** Starts a thread that comes from the open conversation. Its host keys it by conversation. */
export function NewThreadButton({ agentId }: { agentId: string }) {
  const { workspace, api } = useWorkspace()
  const codex = useHostedCodex(agentId)
  const panel = useSidePanel()
  const isOpen = useSyncExternalStore(newThreadForm.subscribe, newThreadForm.getSnapshot)
  const form = useNewThreadForm(isOpen)
  // Under the next conversation's button it would be about that one.
  useLayoutEffect(() => () => newThreadForm.set(false), [])
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const execution = useShell(({ conversation }) => conversation?.conversation.thread?.execution)
  const viewerId = useShell(({ session }) => (session.state === 'signed_in' ? session.userId : null))
  const button = (
    <IconButton
      icon={MessageSquarePlus}
      label="New thread from this one"
      shape="circle"
      onClick={form ? undefined : () => newThreadForm.set(true)}
    />
  )
  if (!form || !data || organizationId === null || viewerId === null) return button
  return (
    <form.NewThreadPopover
      starter={form.threadStarterFor({ api, data, organizationId, agentId, viewerId })}
      organizationId={organizationId}
      origin={{ conversationId, execution }}
      trigger={button}
      open={isOpen}
      onOpenChange={newThreadForm.set}
      onOpenLocalCodex={
        codex
          ? () => {
              const thread = workspace.getShellSnapshot().hostedCodex?.thread ?? null
              workspace.showHostedCodex(agentId, { creating: true, thread })
            }
          : undefined
      }
      onCreated={(id) => {
        workspace.showHostedCodex(agentId, null)
        openThreads(panel, agentId, threadToOpen(id))
      }}
    />
  )
}
