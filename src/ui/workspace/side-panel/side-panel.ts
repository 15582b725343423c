import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { panelExit } from '#ui/agent/panel/panel-exit.ts'
import { inspectorGroupOf, type InspectorViewKey, type RememberedViews } from '#ui/agent/panel/views.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { focusWhenReady } from '#ui/base/common/focus-when-ready.ts'
import { shownLocalAgentId, sidePanelKey } from '../scope.ts'
import { closedPanel, type SidePanelState, type SidePanelStore } from './memory.ts'

/** The side panel of whichever agent is shown. Each agent has its own state, which outlives the application. */
export interface SidePanel {
  /** The view that was last open in each tab: under null for all hosted agents, else for each Local agent. */
  readonly remembered: ReadableStore<ReadonlyMap<string | null, RememberedViews>>
  /** Without `agentId`, for the agent that is shown. */
  open(agentId?: string): void
  close(): void
  /** Closes it for something that takes its place, as soon as it may go: a document saves its text first. */
  giveWay(show: () => void): void
  /** Of an agent whose conversation is to be seen, in a window that has room for only one of them. */
  uncover(agentId: string): void
  /** Chooses the view, whether or not the panel is open. */
  showView(view: InspectorViewKey, agentId?: string): void
  /** Opens the panel on this view, and takes the person there. */
  openView(view: InspectorViewKey, agentId?: string): void
}

/** Whether there is an agent and room for its panel: no large screen covers the conversation. */
export function canShowSidePanel(snapshot: WorkspaceSnapshot): boolean {
  const { page, data, organizationId } = snapshot
  const isCovered = snapshot.creating || snapshot.storeOpen || snapshot.missionControlOpen || snapshot.appsOpen
  if (isCovered || data === null || organizationId === null) return false
  return shownLocalAgentId(snapshot) !== null || (!snapshot.starting && Boolean(page?.selected_agent))
}

export function createSidePanel(
  workspace: Pick<WorkspaceController, 'getShellSnapshot'>,
  store: SidePanelStore,
): SidePanel {
  const remembered = createSnapshotStore<ReadonlyMap<string | null, RememberedViews>>(new Map())

  function remember(change: Partial<SidePanelState>, agentId?: string): void {
    const key = sidePanelKey(workspace.getShellSnapshot(), agentId)
    if (key) store.remember(key, change, closedPanel)
  }

  const showView: SidePanel['showView'] = (tab, agentId) => {
    remember({ tab }, agentId)
    const owner = agentId === undefined ? shownLocalAgentId(workspace.getShellSnapshot()) : null
    const views = remembered.getSnapshot()
    remembered.set(new Map(views).set(owner, { ...views.get(owner), [inspectorGroupOf(tab)]: tab }))
  }

  function leave(show: () => void, joins: boolean): void {
    // The person may be with another agent by then.
    const key = sidePanelKey(workspace.getShellSnapshot())
    panelExit.leave(() => {
      if (key) store.remember(key, { open: false }, closedPanel)
      show()
    }, joins)
  }

  return {
    remembered,
    open: (agentId) => remember({ open: true }, agentId),
    close: () => leave(() => undefined, false),
    // Of several things that want its place meanwhile, none is lost.
    giveWay: (show) => leave(show, true),
    uncover(agentId) {
      const snapshot = workspace.getShellSnapshot()
      const hide = () => remember({ open: false }, agentId)
      // Only what is open now has something to finish first.
      if (sidePanelKey(snapshot) === sidePanelKey(snapshot, agentId)) panelExit.leave(hide)
      else hide()
    },
    showView,
    openView(view, agentId) {
      showView(view, agentId)
      remember({ open: true }, agentId)
      const opener = document.activeElement ?? document.body
      // A view that gives the focus to something of its own keeps it.
      focusWhenReady(opener, () => {
        const panel = document.getElementById(paneElementIds.inspector)
        return panel?.contains(document.activeElement) ? (document.activeElement as HTMLElement) : panel
      })
    },
  }
}
