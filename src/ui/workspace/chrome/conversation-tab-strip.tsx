import { type ReactNode, useEffect, useRef } from 'react'
import { HarnessIcon } from '#ui/agent/models/harness-icon.tsx'
import { Tab, Tabs, TabsList } from '#ui/base/kit/tabs.tsx'

export interface ConversationTab {
  readonly id: string
  readonly title: string
  /** Whose mark it has. */
  readonly harness: 'codex' | 'claude' | null
}

export interface ConversationTabStripProps {
  tabs: readonly ConversationTab[]
  selected: string | null
  onSelect: (id: string) => void
  /** What the selected tab shows. */
  panelId: string
  /** Stands behind the tabs. */
  end?: ReactNode
}

export const conversationTabId = (panelId: string, tabId: string): string =>
  `${panelId}-tab-${encodeURIComponent(tabId)}`

/** The conversations with one agent, under the header. */
export function ConversationTabStrip({ tabs, selected, onSelect, panelId, end }: ConversationTabStripProps) {
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const tab = row.current?.querySelector('[role="tab"][aria-selected="true"]')
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selected, tabs.length])
  if (tabs.length === 0) return null
  return (
    <Tabs
      variant="chip"
      value={selected}
      onValueChange={(id: string) => onSelect(id)}
      // The messages pass behind it, and none of them may show between the tabs. Enlarged, they need its place.
      className="[@media(height<300px)]:hidden relative mx-auto h-8 flex-row items-center w-[min(100%-1.5rem,var(--container-talk))] bg-bg after:pointer-events-none after:absolute after:inset-x-0 after:top-full after:h-2 after:bg-linear-to-b after:from-bg after:to-transparent"
    >
      <TabsList
        ref={row}
        aria-label="Conversation tabs"
        data-scroll-fade
        className="desktop-window-control max-w-full shrink overflow-x-auto edge-fade [scrollbar-width:none]"
      >
        {tabs.map(({ id, title, harness }) => (
          <Tab
            key={id}
            id={conversationTabId(panelId, id)}
            value={id}
            title={title}
            aria-controls={id === selected ? panelId : undefined}
            className="h-control-sm cursor-pointer gap-1.5 px-2.5 text-ui-compact"
          >
            {harness && <HarnessIcon provider={harness} size={16} />}
            <span className="max-w-48 truncate">{title}</span>
          </Tab>
        ))}
      </TabsList>
      {end}
    </Tabs>
  )
}
