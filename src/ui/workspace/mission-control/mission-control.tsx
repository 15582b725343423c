import { useCallback, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import type { DesktopBridge } from '#bridge/operations.ts'
import { mainConversation } from '#shared/keys.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { openOutside } from '../browser/open-outside.ts'
import { useShowConversation } from '../conversation/use-show-conversation.ts'
import type { AttentionItem } from './attention.ts'
import type { AttentionSnapshot } from './attention-source.ts'
import { createInboxSummarizer, type InboxSummarizer } from './inbox-summary.ts'
import { type MissionAccess, MissionProvider } from './mission-context.ts'
import { MissionControlView } from './mission-control-view.tsx'
import { buildRadarLanes } from './radar/lanes.ts'
import { focusMissionControlButton } from './sidebar-button.tsx'
import { type Triage, useAttention, useTriage } from './use-attention.ts'

/** Which agents need the person, in order. */
export function MissionControl() {
  const triage = useTriage()
  const data = useShell((shell) => shell.data)
  const snapshot = useAttention(triage, (current) => current)
  if (!triage || !data || !snapshot) return null
  return <OpenMissionControl key={triage.workspaceKey} triage={triage} data={data} snapshot={snapshot} />
}

interface OpenMissionControlProps {
  triage: Triage
  data: WorkspaceCache
  snapshot: AttentionSnapshot
}

function OpenMissionControl({ triage, data, snapshot: { digest, mains } }: OpenMissionControlProps) {
  const { workspace, api } = useWorkspace()
  const showConversation = useShowConversation()
  const access = useMissionAccess(triage)
  const summarizer = summarizerOf(triage)
  const briefing = useSyncExternalStore(summarizer.subscribe, () => summarizer.watch(digest))
  const lanes = useMemo(() => buildRadarLanes(digest, mains), [digest, mains])
  const latest = useRef(digest)
  useLayoutEffect(() => {
    latest.current = digest
  })

  const open = useCallback(
    (agentId: string) => {
      const item = latest.current.items.find((one) => one.agentId === agentId)
      // It was put under "Done" because it needs no answer, and still the person looks.
      if (item?.filtered && item.at) triage.memory.relevance.feedback(agentId, item.at, 'opened')
      const seeksRequest = item?.attention === 'approval' || item?.attention === 'question'
      showConversation(agentId, mainConversation, { seeksRequest })
    },
    [triage, showConversation],
  )
  const markSeen = useCallback(
    (item: AttentionItem, isOpened: boolean) => putAside(triage, data, api, item, isOpened),
    [triage, data, api],
  )
  const close = useCallback(() => {
    workspace.setMissionControlOpen(false)
    focusMissionControlButton()
  }, [workspace])

  return (
    <MissionProvider value={access}>
      <MissionControlView
        digest={digest}
        lanes={lanes}
        briefing={briefing}
        onOpen={open}
        onOpenThread={showConversation}
        onMarkSeen={markSeen}
        onClose={close}
      />
    </MissionProvider>
  )
}

/** By person and organization, so that a briefing outlives the screen but not its reader. */
const summarizers = new Map<string, InboxSummarizer>()

function summarizerOf({ workspaceKey, organizationId }: Triage): InboxSummarizer {
  const known = summarizers.get(workspaceKey)
  if (known) return known
  const summarizer = createInboxSummarizer({ organizationId, request: (pageBridge as DesktopBridge).request })
  summarizers.set(workspaceKey, summarizer)
  return summarizer
}

function useMissionAccess(triage: Triage): MissionAccess {
  const { workspace, api } = useWorkspace()
  return useMemo(() => {
    const { organizationId } = triage
    const libraries = new Map<string, ReturnType<MissionAccess['libraryOf']>>()
    return {
      triage,
      loadCard: (agentId, conversationId, signal) =>
        api.conversations.missionControlCard({ organizationId, agentId, conversationId, signal }),
      libraryOf(agentId) {
        const library = libraries.get(agentId) ?? {
          organizationId,
          agentId,
          origins: [],
          fetch: (artifactId, signal) => api.sidebar.libraryImage({ organizationId, agentId, artifactId, signal }),
        }
        libraries.set(agentId, library)
        return library
      },
      openLink: (url) => openOutside(workspace, url),
    }
  }, [workspace, api, triage])
}

/** Takes the item out of the way, here and for the service. Should the service not hear of it, the person moves on. */
function putAside(
  { memory, organizationId }: Triage,
  data: WorkspaceCache,
  api: ApiClient,
  { agentId, at, attention }: AttentionItem,
  isOpened: boolean,
): void {
  if (at !== null) {
    memory.relevance.feedback(agentId, at, isOpened ? 'opened' : 'skipped')
    // Whoever only looks at a question has not answered it.
    const isStillAsked = isOpened && (attention === 'question' || attention === 'approval')
    if (!isStillAsked)
      memory.dismissed.set({ ...memory.dismissed.getSnapshot(), [agentId]: { at, attention: attention ?? null } })
  }
  const activity = data.activity.get(agentId)
  if (activity?.latestMessageId && activity.latestMessageId !== activity.readMessageId)
    data.saveActivity({ ...activity, readMessageId: activity.latestMessageId }).catch(() => undefined)
  const body = { surface: 'desktop', source: 'mission_control' }
  api.conversations
    .markedRead({ organizationId, agentId, key: crypto.randomUUID(), body })
    .then(() => data.agents.get(agentId)?.value.has_unread_updates && data.agents.utils.refetch())
    .catch(() => undefined)
}
