import { useEffect } from 'react'
import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { keepBeyondWindow, keptUnder } from '#ui/base/common/kept-state.ts'
import { isPageSeen } from '#ui/base/common/page-attention.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { createLocalAgentWorkspace, type LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import { readConversationsAhead } from '#ui/state/local-agents/conversations-store.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { centreViewOf } from '../centre-view.ts'
import { LocalAgentScreen } from './late-screen.ts'
import { localAgents } from './local-agents.ts'

/** Whoever opens an agent as soon as it is shown writes at once, so what its screen needs is there before. */
async function prepareScreens(store: LocalAgentWorkspaceStore): Promise<void> {
  const agents = store.getSnapshot()
  if (agents.length === 0) return
  await Promise.all([
    // A failure shows where the screen is opened.
    LocalAgentScreen.fetch().catch(() => undefined),
    ...agents.map(({ id }) => readConversationsAhead(store.client, id)),
  ])
}

const firstPauseMs = 5_000
const longestPauseMs = 60_000

/** Fills `localAgents`, for as long as the person may use them. */
function startLocalAgents(workspace: WorkspaceController): () => void {
  const client = pageBridge.localAgents
  if (!client || !pageBridge.browseLocalAgentFolder) return () => undefined
  const store = createLocalAgentWorkspace(client)
  keepBeyondWindow(
    store,
    keptUnder('local:', () => workspace.getShellSnapshot().data?.unfinished),
  )
  const newConversation = createSnapshotStore(false)
  let start = { isReady: false, error: null as string | null }
  let notice: string | null = null
  let endReading = () => {}

  function show(): void {
    const agents = start.isReady ? store.getSnapshot() : []
    localAgents.set({ store, agents, ...start, retry, notice, dismissNotice, open, newConversation })
    const { localAgentId } = workspace.getShellSnapshot()
    // It was deleted, here or elsewhere.
    if (start.isReady && localAgentId !== null && !agents.some(({ id }) => id === localAgentId)) {
      workspace.forgetLocalAgent(localAgentId)
    }
  }
  function dismissNotice(): void {
    notice = null
    show()
  }
  function open(agentId: string): void {
    const snapshot = workspace.getShellSnapshot()
    const isOpen = centreViewOf(snapshot) === 'local-agent' && snapshot.localAgentId === agentId
    if (!isOpen) workspace.selectLocalAgent(agentId)
    focusComposer(agentId)
  }
  async function read(signal: AbortSignal): Promise<void> {
    const result = await store
      .start()
      .then(async () => {
        const damagedFile = await store.takeDamagedFile()
        if (damagedFile !== null)
          notice = `The file of your Local agents was damaged and is kept as ${damagedFile}; the list starts anew.`
        await prepareScreens(store)
      })
      .then(
        () => ({ isReady: true, error: null }),
        (error: unknown) => ({ isReady: false, error: errorText(error, 'Could not open Local agents.') }),
      )
    if (signal.aborted) return
    start = result
    if (start.isReady) endReading()
    show()
  }

  /** Until they have been read: their host may only need a while. */
  function retry(): void {
    endReading()
    start = { isReady: false, error: null }
    show()
    let pauseMs = firstPauseMs / 2
    const nextPause = () => (pauseMs = Math.min(2 * pauseMs, longestPauseMs))
    endReading = pollWhileVisible(read, nextPause, () => start.error !== null && !isPageSeen())
  }

  const end = store.subscribe(show)
  retry()
  return () => {
    end()
    endReading()
    localAgents.set(null)
  }
}

export function StartedLocalAgents(): null {
  const { workspace } = useWorkspace()
  useEffect(() => startLocalAgents(workspace), [workspace])
  return null
}
