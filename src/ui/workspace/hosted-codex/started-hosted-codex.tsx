import { dequal } from 'dequal/lite'
import { useEffect, useMemo } from 'react'
import { type LocalConversationRecord, readLocalConversation } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { LocalConversationCreateDialog } from '#ui/agent/local/new-conversation.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { createHostedCodexClients, type HostedCodexBridge } from '#ui/state/local-agents/hosted-codex.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { hostedCodex, type HostedCodexState, useHostedCodex } from './hosted-codex.ts'

const refreshMs = 1_500
const readThreads = listOf(readLocalConversation)

function follow({ orletId, scope, client }: Omit<HostedCodexState, 'threads'>): () => void {
  let threads: readonly LocalConversationRecord[] = []
  const show = () => hostedCodex.set({ orletId, scope, client, threads })
  show()
  const end = pollWhileVisible(async (signal) => {
    const next = await client.ask('threads', undefined, readThreads)
    if (signal.aborted || dequal(next, threads)) return
    threads = next
    show()
  }, refreshMs)
  return () => {
    end()
    hostedCodex.set(null)
  }
}

/** Fills `hostedCodex` for the selected agent, and asks what a new conversation is to be. */
export function StartedHostedCodex() {
  const bridge = pageBridge.hostedCodex
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const generation = useShell(({ session }) => session.navigationGeneration)
  if (!bridge || organizationId === null || generation === undefined) return null
  return <HostedCodex bridge={bridge} organizationId={organizationId} generation={generation} />
}

interface HostedCodexProps {
  bridge: HostedCodexBridge
  organizationId: string
  generation: number
}

function HostedCodex({ bridge, organizationId, generation }: HostedCodexProps) {
  const orletId = useShell(({ page }) => page?.selected_agent?.id)
  const scope = useMemo(() => ({ organizationId, generation }), [organizationId, generation])
  const clientOf = useMemo(() => createHostedCodexClients(bridge, scope), [bridge, scope])
  useEffect(
    () => (orletId === undefined ? undefined : follow({ orletId, scope, client: clientOf(orletId) })),
    [orletId, scope, clientOf],
  )
  const state = useHostedCodex(orletId)
  return state && <CreateDialog key={state.orletId} {...state} />
}

function CreateDialog({ orletId, client }: HostedCodexState) {
  const { workspace } = useWorkspace()
  const isOpen = useShell((snapshot) => snapshot.hostedCodex?.creating ?? false)
  const before = useShell((snapshot) => snapshot.hostedCodex?.thread ?? null)
  const creation = useAction()
  const runtimes = pageBridge.localAgents
  if (!runtimes) return null

  const close = () => {
    creation.clearError()
    workspace.showHostedCodex(orletId, before && { creating: false, thread: before })
  }
  return (
    <LocalConversationCreateDialog
      open={isOpen}
      client={runtimes}
      pending={creation.pending}
      error={creation.error}
      onClose={close}
      onCreate={async (choice) => {
        // Also when the person was taken elsewhere meanwhile.
        let isCreated = false
        await creation.run(async (signal) => {
          const thread = await client.ask('create', choice ?? undefined, readLocalConversation)
          isCreated = true
          if (signal.aborted) return
          workspace.showHostedCodex(orletId, { creating: false, thread: { ...thread } })
          focusComposer(orletId)
        }, 'Could not open Codex.')
        return isCreated
      }}
    />
  )
}
