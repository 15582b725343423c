import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { Badge } from '#ui/base/kit/badge.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { AgentSummary } from '#ui/state/api/records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserState } from '../browser/browser-context.ts'
import { canShowSidePanel } from '../side-panel/side-panel.ts'
import { useSidePanel, useSidePanelView } from '../side-panel/side-panel-context.ts'
import type { ActivityFrameProps } from './activity-frame.tsx'
import type { ActivityView } from './activity-panel.tsx'
import { setActivityPinned, useActivityPin } from './activity-pin.ts'
import { useSubagentActivityOf } from './use-subagents.ts'

const Popover = lateComponent(async () => (await import('./activity-popover.tsx')).AgentActivityPopover)

export interface ConversationActivityProps {
  data: WorkspaceCache
  organizationId: string
  agent: AgentSummary
  conversationId: string
}

/** The button that shows what the agent is doing. Give it a `key` for each conversation. */
export function ConversationActivity({ data, organizationId, agent, conversationId }: ConversationActivityProps) {
  const { api } = useWorkspace()
  const agentId = agent.id
  const scope = useMemo(() => ({ api, data, organizationId, agentId }), [api, data, organizationId, agentId])
  const subagents = useConversationSubagents(data, agentId, conversationId)
  const active = useShell(({ conversation }) => conversation?.active ?? false)
  const running = subagents?.running ?? 0
  const viewOpener = useViewOpener()

  const prepare = () =>
    void import('./read-activity.ts').then(({ prepareActivity }) => prepareActivity(scope)).catch(() => undefined)

  return (
    <ActivityButton active={active} running={running} onPrepare={prepare}>
      {(frame) => (
        <Popover
          fallback={null}
          {...frame}
          agentName={agent.name}
          {...{ scope, conversationId, subagents, active, running, viewOpener }}
        />
      )}
    </ActivityButton>
  )
}

export interface ActivityButtonProps {
  active: boolean
  /** How many threads run. */
  running?: number
  onPrepare?: () => void
  /** The popover, once it was wanted. */
  children: (frame: ActivityFrameProps) => ReactNode
}

export function ActivityButton({ active, running = 0, onPrepare, children }: ActivityButtonProps) {
  const [trigger, setTrigger] = useState<HTMLElement | null>(null)
  const pinned = useActivityPin(useIsPaneOpen())
  const [isOpened, setIsOpened] = useState(false)
  const [wasPinned, setWasPinned] = useState(pinned)
  if (wasPinned !== pinned) {
    setWasPinned(pinned)
    // Without room beside the conversation it would cover it.
    if (!pinned) setIsOpened(false)
  }
  const isShown = isOpened || pinned
  const [isNeeded, setIsNeeded] = useState(isShown)
  if (isShown && !isNeeded) setIsNeeded(true)
  const show = (next: boolean) => {
    setIsOpened(next)
    setActivityPinned(next)
  }
  const state = running > 0 ? `, ${running} running` : active ? ', working' : ''
  return (
    <>
      <IconButton
        ref={setTrigger}
        icon={iconRegistry.Activity}
        shape="circle"
        title="Agent activity"
        label={`Agent activity${state}`}
        aria-haspopup="dialog"
        aria-expanded={isShown}
        onPointerEnter={onPrepare}
        onFocus={onPrepare}
        onClick={() => show(!isShown)}
        className="relative aria-expanded:bg-selected"
      >
        {running > 0 ? (
          <Badge
            data-at-rest=""
            tone="success"
            size="sm"
            className="absolute -end-1.5 -top-1.5 min-w-badge-sm justify-center"
          >
            {running}
          </Badge>
        ) : (
          active && <span data-at-rest="" className="absolute end-1 top-1 size-2 rounded-full bg-live ring-2 ring-bg" />
        )}
      </IconButton>
      {isNeeded &&
        trigger &&
        children({ open: isShown, takesFocus: isOpened, pinned, trigger, onClose: () => show(false) })}
    </>
  )
}

/** Keeps them, so that the next start can show them at once. */
function useConversationSubagents(data: WorkspaceCache, agentId: string, conversationId: string) {
  const subagents = useSubagentActivityOf(agentId, conversationId)
  const [generation] = useState(() => data.viewGeneration(agentId))
  useEffect(() => {
    if (!subagents || subagents.accessDenied) return
    data.saveActivityThreads(agentId, subagents, generation).catch(() => undefined)
  }, [data, agentId, subagents, generation])
  return subagents
}

function useViewOpener() {
  const sidePanel = useSidePanel()
  const hasSidePanel = useShell(canShowSidePanel)
  return useCallback(
    (view: ActivityView) => (hasSidePanel ? () => sidePanel.openView(view) : undefined),
    [sidePanel, hasSidePanel],
  )
}

/** Whether the side panel or the browser takes room of the conversation. */
function useIsPaneOpen(): boolean {
  const isPanelOpen = useSidePanelView()?.open ?? false
  return useBrowserState().isShown || isPanelOpen
}

/** The conversation, with room for the activity that is pinned beside it. */
export function BesideActivity({ children }: { children: ReactNode }) {
  const isPinned = useActivityPin(useIsPaneOpen())
  return (
    <div
      data-pinned={isPinned || undefined}
      className="flex min-h-0 flex-1 flex-col transition-[padding] duration-200 ease-ui-out data-pinned:pe-72 motion-reduce:transition-none"
    >
      {children}
    </div>
  )
}
