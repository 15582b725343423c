import type { LocalAgentRecord, LocalConversationRecord } from '#shared/local-agents/records.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Plus } from '#ui/base/kit/icons/registry.ts'
import { conversationLabels } from '#ui/state/local-agents/conversations-store.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { ActivityFrame } from '../activity/activity-frame.tsx'
import { ActivityPanel, type ActivityView } from '../activity/activity-panel.tsx'
import { ActivityButton, BesideActivity } from '../activity/conversation-activity.tsx'
import { BrowserButton } from '../browser/browser-button.tsx'
import { useBrowserAside } from '../browser/browser-context.ts'
import { ConversationHeader } from '../chrome/conversation-header.tsx'
import { ConversationStatusTitle } from '../chrome/conversation-status-title.tsx'
import { type ConversationTab, ConversationTabStrip } from '../chrome/conversation-tab-strip.tsx'
import { MainConversationPill } from '../chrome/main-conversation-pill.tsx'
import { useSidePanel, useSidePanelView } from '../side-panel/side-panel-context.ts'

/** The oldest first. A single conversation needs no tab, unless it has a mark to show. */
export function tabsOf(list: readonly LocalConversationRecord[], agentName: string): readonly ConversationTab[] {
  if (list.length < 2 && !list.some(({ runtime }) => runtime.kind === 'codex')) return []
  const labels = conversationLabels(list, agentName)
  return list.toReversed().map(({ id, runtime: { kind } }) => ({
    id,
    title: labels.get(id) ?? '',
    harness: kind === 'openclaw' ? null : kind,
  }))
}

export interface LocalHeaderProps {
  agent: LocalAgentRecord
  selected: LocalConversationRecord | undefined
  tabs: readonly ConversationTab[]
  panelId: string
  isWorking: boolean
  isCreating: boolean
  /** The conversation whose agent may use the pages beside it. */
  browsingThreadId: string | null
  onSelect: (id: string) => void
  onCreate: () => void
}

export function LocalHeader(props: LocalHeaderProps) {
  const { agent, selected, tabs, panelId, browsingThreadId } = props
  const sidePanel = useSidePanel()
  const panelView = useSidePanelView()
  return (
    <ConversationHeader
      name={agent.name}
      title={
        <div className="flex h-8 min-w-0 items-center rounded-full bg-bg pe-0.5 shadow-popover-faint *:first:bg-transparent *:first:shadow-none">
          <MainConversationPill
            name={agent.name}
            sidePanel={
              panelView && { isOpen: panelView.open, toggle: panelView.open ? sidePanel.close : () => sidePanel.open() }
            }
          >
            <AgentAvatar agent={agent} className="size-5" />
            <ConversationStatusTitle name={agent.name} loading={false} connection="connected" stale={false} />
          </MainConversationPill>
          <span aria-hidden className="me-0.5 h-4 w-px shrink-0 bg-line" />
          <IconButton
            icon={Plus}
            label="New conversation"
            shape="circle"
            size="compact"
            disabled={props.isCreating}
            onClick={props.onCreate}
          />
        </div>
      }
      tabs={
        tabs.length > 0 && (
          // The activity takes the same room of the messages.
          <BesideActivity>
            <ConversationTabStrip
              tabs={tabs}
              selected={selected?.id ?? null}
              panelId={panelId}
              onSelect={props.onSelect}
            />
          </BesideActivity>
        )
      }
      actions={
        <>
          <BrowserButton localThreadId={browsingThreadId} />
          <LocalActivity {...props} />
        </>
      }
    />
  )
}

const nothingElse = { subagents: { subagents: [], stale: false }, pullRequests: null }
const views: readonly ActivityView[] = ['threads', 'setup']

function LocalActivity({ agent, selected, isWorking, browsingThreadId }: LocalHeaderProps) {
  const sidePanel = useSidePanel()
  const browser = useBrowserAside()
  return (
    <ActivityButton active={isWorking}>
      {(frame) => {
        const choose = (action: () => void) => () => {
          if (!frame.pinned) frame.onClose()
          action()
        }
        return (
          <ActivityFrame {...frame}>
            <ActivityPanel
              active={isWorking}
              running={0}
              agentName={agent.name}
              model={selected && (selected.runtime.model || localRuntimeNames[selected.runtime.kind])}
              snapshot={nothingElse}
              viewOpener={(view) => (views.includes(view) ? choose(() => sidePanel.openView(view)) : undefined)}
              onOpenSubagent={() => undefined}
              onOpenLink={() => undefined}
              onOpenBrowser={choose(() => browser.open('button', undefined, browsingThreadId))}
            />
          </ActivityFrame>
        )
      }}
    </ActivityButton>
  )
}
