import { type MouseEvent, useCallback, useState } from 'react'
import { conversationKey } from '#shared/keys.ts'
import { useCreate } from '#ui/agent/creation/use-create.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { AccountMenu } from '../account/account-menu.tsx'
import { useSubagentActivity } from '../activity/use-subagents.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { showConversation } from '../conversation/show-conversation.ts'
import { useUncoverConversation } from '../conversation/use-show-conversation.ts'
import { centreViewOf } from '../centre-view.ts'
import { ConnectedMissionControlButton } from '../mission-control/sidebar-button.tsx'
import { AgentRoster } from '../roster/agent-roster.tsx'
import { leaveRow } from '../roster/leave-row.ts'
import { StoreButton } from '../store/store-button.tsx'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { NavigationHeader } from './navigation-header.tsx'
import { useRosterActions } from './use-roster-actions.ts'

const useUpdateButton = lateCode(() => import('../welcome/update-button.tsx'))
const useComputerControl = lateCode(() => import('../devices/computer-control-status.tsx'))

/** A press wakes the character of a row. It must not be what was pressed: it is exchanged, and the click would be lost. */
const rosterClasses = 'px-2 group-data-collapsed/navigation:px-4.5 [&_button_[aria-hidden]]:pointer-events-none'

export interface NavigationRailProps {
  collapsed: boolean
  onCollapsedChange: (collapsed: boolean) => void
  titleBarSlot?: Element | null | undefined
}

export function NavigationRail({ collapsed, onCollapsedChange, titleBarSlot = null }: NavigationRailProps) {
  const { workspace } = useWorkspace()
  const update = useUpdateButton()
  const control = useComputerControl()
  const [search, setSearch] = useState<string | null>(null)
  const canGoBack = useShell((snapshot) => snapshot.canGoBack)
  const canGoForward = useShell((snapshot) => snapshot.canGoForward)
  const apps = useAppsToggle()
  const create = useCreate()
  return (
    <nav
      id={paneElementIds.navigation}
      aria-label="Agents"
      data-collapsed={collapsed || undefined}
      className={mergeClassNames(
        'desktop-sidebar group/navigation flex min-h-0 w-(--desktop-navigation-custom,18rem) min-w-56 shrink flex-col px-2 pb-2',
        'data-collapsed:w-22 data-collapsed:min-w-22 data-collapsed:px-4.5',
        'motion-safe:in-data-animating:transition-[width,min-width,padding] motion-safe:in-data-animating:duration-pane motion-safe:in-data-animating:ease-ui-out',
      )}
    >
      <NavigationHeader
        platform={pageBridge.appInfo?.platform}
        collapsed={collapsed}
        onToggleCollapsed={() => onCollapsedChange(!collapsed)}
        expand={() => onCollapsedChange(false)}
        search={search}
        onSearch={setSearch}
        canGoBack={canGoBack}
        canGoForward={canGoForward}
        goBack={() => travel(workspace.goBack)}
        goForward={() => travel(workspace.goForward)}
        apps={apps}
        titleBarSlot={titleBarSlot}
        create={create}
      />
      <ErrorBoundary className="grow-0">
        <ConnectedMissionControlButton />
      </ErrorBoundary>
      <ScrollArea
        thumb="wide"
        timing="standard"
        autoHide
        className="ground-fade-rail -mx-2 flex-1 group-data-collapsed/navigation:-mx-4.5"
        contentClassName={rosterClasses}
      >
        <ErrorBoundary>
          <Roster search={collapsed ? '' : (search ?? '')} />
        </ErrorBoundary>
      </ScrollArea>
      {control && (
        <ErrorBoundary className="grow-0">
          <control.ComputerControlStatus />
        </ErrorBoundary>
      )}
      <footer className="flex min-h-10 shrink-0 items-end gap-1 ps-2.5 pt-1 pb-0.5 group-data-collapsed/navigation:-mx-4.5 group-data-collapsed/navigation:flex-wrap group-data-collapsed/navigation:items-center group-data-collapsed/navigation:justify-center group-data-collapsed/navigation:ps-0">
        <AccountMenu />
        <span className="flex-1 group-data-collapsed/navigation:hidden" />
        {update && <update.UpdateButton beforeRestart={workspace.flushDraft} />}
        <StoreButton />
      </footer>
    </nav>
  )
}

/** The person goes on writing where the way leads. */
function travel(go: () => void): void {
  go()
  focusComposer()
}

function useAppsToggle() {
  const { workspace } = useWorkspace()
  const isReady = useShell(({ data }) => data !== null)
  const isOpen = useShell((snapshot) => snapshot.appsOpen)
  if (!isReady) return undefined
  return { open: isOpen, toggle: () => workspace.setAppsOpen(!isOpen) }
}

function followedConversationOf({ page, conversationId, conversation }: WorkspaceSnapshot): string | null {
  const agentId = page?.selected_agent?.id
  return agentId !== undefined && conversation?.connection === 'connected'
    ? conversationKey(agentId, conversationId)
    : null
}

function Roster({ search }: { search: string }) {
  const { workspace } = useWorkspace()
  const data = useShell((snapshot) => snapshot.data)
  const selectedId = useShell((snapshot) =>
    centreViewOf(snapshot) === 'conversation' ? snapshot.page?.selected_agent?.id : undefined,
  )
  const subagents = useSubagentActivity()
  const actions = useRosterActions()
  const uncoverConversation = useUncoverConversation()

  // The rows compare it, to be drawn only when their agent changes.
  const select = useCallback(
    (agentId: string, { detail, currentTarget: row }: MouseEvent<HTMLElement>) => {
      const snapshot = workspace.getShellSnapshot()
      const isOpen = centreViewOf(snapshot) === 'conversation' && snapshot.page?.selected_agent?.id === agentId
      // Whoever chooses it again misses its conversation, but not with a double click.
      if (isOpen && detail < 2) uncoverConversation(agentId)
      showConversation(workspace, agentId)
      leaveRow(row)
    },
    [workspace, uncoverConversation],
  )

  return (
    <AgentRoster
      data={data}
      selectedId={selectedId}
      onSelect={select}
      subagents={subagents}
      search={search}
      followedConversation={useShell(followedConversationOf)}
      actions={actions}
    />
  )
}
