import { type ReactNode, useState } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { SquareLock, X } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Tab, Tabs, TabsList, TabsPanel } from '#ui/base/kit/tabs.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { CloudAgentRequiredNotice } from '../panel/cloud-agent-notice.tsx'
import { PanelCoverProvider } from '../panel/panel-cover.tsx'
import {
  fullHeightInspectorViews,
  type InspectorGroup,
  inspectorGroupLabels,
  inspectorGroupOf,
  inspectorGroups,
  inspectorViewGroups,
  inspectorViewLabels,
  type InspectorViewKey,
  type RememberedViews,
  viewOfGroup,
} from '../panel/views.ts'

/** Says for each view that only cloud agents have what it is for. */
export type LockedViews = { readonly [View in InspectorViewKey]?: string }

const noLocks: LockedViews = {}

const isGroupLocked = (group: InspectorGroup, locked: LockedViews) =>
  inspectorViewGroups[group].every((view) => locked[view] !== undefined)

export interface AgentPanelTabsProps {
  view: InspectorViewKey
  /** Whether a view can be chosen. The one that is shown always can. */
  isOffered: (view: InspectorViewKey) => boolean
  remembered: RememberedViews
  locked?: LockedViews
  onShow: (view: InspectorViewKey) => void
  onClose: () => void
  children: ReactNode
}

/** The frame of the side panel: tabs, the views of the chosen tab, and one view. */
export function AgentPanelTabs(props: AgentPanelTabsProps) {
  const { view, isOffered, remembered, locked = noLocks, onShow, onClose, children } = props
  const group = inspectorGroupOf(view)
  const chips = group === 'setup' ? [] : inspectorViewGroups[group].filter((each) => each === view || isOffered(each))
  const [cover, setCover] = useState<Element | null>(null)
  const lockText = locked[view]
  const content = lockText === undefined ? children : <CloudAgentRequiredNotice>{lockText}</CloudAgentRequiredNotice>
  return (
    <Tabs
      variant="chip"
      value={group}
      onValueChange={(next: InspectorGroup) => onShow(viewOfGroup(next, remembered))}
      className="h-full"
    >
      <div className="flex h-14 shrink-0 items-center gap-2 px-3">
        <TabsList
          aria-label="Agent workspace"
          className="-ms-1 min-w-0 flex-1 overflow-x-auto p-1 [scrollbar-width:none]"
        >
          {inspectorGroups.map((each) => (
            <Tab
              key={each}
              value={each}
              className="h-control-sm cursor-pointer px-2.5 text-ui-compact"
              // From one of its views, the tab leads back to the list as well.
              onClick={() => each === 'setup' && group === 'setup' && view !== 'setup' && onShow('setup')}
            >
              {inspectorGroupLabels[each]}
              {isGroupLocked(each, locked) && <Lock />}
            </Tab>
          ))}
        </TabsList>
        <IconButton icon={X} label="Close side panel" size="compact" onClick={onClose} />
      </div>
      {chips.length > 1 && (
        <nav
          aria-label={inspectorGroupLabels[group]}
          className="-mt-2 flex h-9 shrink-0 gap-0.5 overflow-x-auto px-3 pt-1"
        >
          {chips.map((each) => (
            <ViewChip key={each} isShown={each === view} onClick={() => onShow(each)}>
              {inspectorViewLabels[each]}
              {locked[each] !== undefined && <Lock />}
            </ViewChip>
          ))}
        </nav>
      )}
      <TabsPanel key={group} value={group} className="flex flex-col">
        {fullHeightInspectorViews.has(view) ? (
          <div className="flex min-h-0 flex-1 flex-col">{content}</div>
        ) : (
          <PanelCoverProvider value={cover}>
            <div ref={setCover} className="peer flex min-h-0 flex-1 flex-col empty:hidden" />
            {/* Another view begins at its top. A covered one keeps its place. */}
            <ScrollArea key={view} autoHide className="flex-1 peer-[:not(:empty)]:hidden" contentClassName="px-3 pb-3">
              {content}
            </ScrollArea>
          </PanelCoverProvider>
        )}
      </TabsPanel>
    </Tabs>
  )
}

const Lock = () => (
  <>
    <Icon icon={SquareLock} size="xs" className="text-fg-subtle" />
    <VisuallyHidden>, requires a cloud agent</VisuallyHidden>
  </>
)

function ViewChip({ isShown, onClick, children }: { isShown: boolean; onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      aria-current={isShown || undefined}
      onClick={onClick}
      className={mergeClassNames(
        'flex h-6 shrink-0 cursor-pointer items-center gap-1 rounded-full px-2.5 text-ui-sm font-medium text-fg-muted transition-colors duration-hover hover:text-fg motion-reduce:transition-none',
        isShown && 'text-fg inset-ring inset-ring-line-strong',
        focusOutline,
      )}
    >
      {children}
    </button>
  )
}
