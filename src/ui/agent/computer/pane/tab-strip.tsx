import { type ReactNode, useEffect, useId, useRef } from 'react'
import { wheelUnit } from '#shared/page-stream/pointer.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Tab, Tabs, TabsList } from '#ui/base/kit/tabs.tsx'
import type { PaneTab } from './tab-list.ts'

const locations = {
  local: { icon: iconRegistry.Laptop, label: 'Local' },
  terminal: { icon: iconRegistry.Terminal, label: 'Remote' },
  remote: { icon: iconRegistry.Globe, label: 'Remote' },
}

export interface BrowserTabStripProps {
  tabs: readonly PaneTab[]
  selected: string
  /** More controls, before the one that closes the pane. */
  children: ReactNode
  onSelect: (id: string) => void
  onNewTab: () => void
  onCloseTab: (id: string) => void
  /** Gives the window back what the pane took of it; absent while there is nothing to give back. */
  onRestore?: (() => void) | undefined
  onClose: () => void
}

export function BrowserTabStrip({ tabs, selected, onSelect, onCloseTab, onRestore, ...props }: BrowserTabStripProps) {
  const row = useRef<HTMLDivElement>(null)
  const stripId = useId()
  const elementIdOf = (id: string) => `${stripId}-${encodeURIComponent(id)}`
  const selectedTab = () => row.current?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')

  const selectedTitle = tabs.find(({ id }) => id === selected)?.title
  useEffect(() => {
    selectedTab()?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selected, selectedTitle, tabs.length])

  useEffect(() => {
    const element = row.current
    if (!element) return
    const scroll = (event: WheelEvent) => {
      if (event.deltaX !== 0 || event.ctrlKey) return
      const before = element.scrollLeft
      element.scrollLeft += event.deltaY * wheelUnit(event.deltaMode, element.clientWidth)
      if (element.scrollLeft !== before) event.preventDefault()
    }
    element.addEventListener('wheel', scroll, { passive: false })
    return () => element.removeEventListener('wheel', scroll)
  }, [])

  const isClosing = useRef(false)
  function close(id: string) {
    isClosing.current = true
    onCloseTab(id)
  }
  useEffect(() => {
    // The button goes with its tab, which may take a while, and leaves the focus nowhere.
    if (isClosing.current && document.activeElement === document.body) selectedTab()?.focus()
    isClosing.current = false
  }, [tabs.length])

  return (
    <header className="desktop-window-control flex h-14 shrink-0 items-center gap-1 ps-2 pe-3">
      <Tabs variant="chip" value={selected} onValueChange={(id: string) => onSelect(id)} className="min-w-0">
        {/* A list of tabs holds nothing else, and the buttons that close them stand in the same row. */}
        <div role="tablist" aria-label="Browser tabs" aria-owns={tabs.map(({ id }) => elementIdOf(id)).join(' ')} />
        <TabsList
          ref={row}
          role="presentation"
          data-scroll-fade
          className="max-w-full shrink overflow-x-auto edge-fade"
        >
          {tabs.map((tab) => (
            <TabChip
              key={tab.id}
              elementId={elementIdOf(tab.id)}
              tab={tab}
              isSelected={tab.id === selected}
              onSelect={() => onSelect(tab.id)}
              onClose={() => close(tab.id)}
            />
          ))}
        </TabsList>
      </Tabs>
      <IconButton icon={iconRegistry.Plus} label="New tab" size="compact" onClick={props.onNewTab} />
      <span className="flex-1" />
      {props.children}
      {onRestore && (
        <IconButton
          icon={iconRegistry.MinimizeScreen}
          label="Restore split view"
          size="compact"
          onClick={() => {
            // The button goes, and must not take the focus along.
            selectedTab()?.focus()
            onRestore()
          }}
        />
      )}
      <IconButton icon={iconRegistry.X} label="Close browser" size="compact" onClick={props.onClose} />
    </header>
  )
}

interface TabChipProps {
  elementId: string
  tab: PaneTab
  isSelected: boolean
  onSelect: () => void
  onClose: () => void
}

function TabChip({ elementId, tab, isSelected, onSelect, onClose }: TabChipProps) {
  const { icon, label } = locations[tab.location]
  const name = `${tab.title} (${label})`
  return (
    <div className="group/chip relative flex max-w-52 shrink-0">
      <Tab
        id={elementId}
        value={tab.id}
        title={name}
        // The one that looks selected may have to be shown first.
        onClick={isSelected ? onSelect : undefined}
        onFocus={(event) => event.currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' })}
        className={mergeClassNames(
          'h-8 min-w-0 flex-1 justify-start gap-1.5 rounded-md px-2 text-ui-compact',
          isSelected && !tab.closeDisabled && 'pe-7',
        )}
      >
        <Icon icon={icon} size="sm" className="text-fg-subtle" />
        <span className="truncate">{tab.title}</span>
        <span
          className={mergeClassNames(
            'text-ui-xs font-normal text-fg-subtle',
            // The button that closes the tab takes its place.
            !isSelected && !tab.closeDisabled && 'group-hover/chip:invisible',
          )}
        >
          {label}
        </span>
      </Tab>
      <IconButton
        icon={iconRegistry.X}
        label={`Close ${name}`}
        size="compact-xs"
        disabled={tab.closeDisabled}
        data-one-by-one
        onClick={onFirstClick(onClose)}
        className={mergeClassNames(
          'absolute end-1 top-1 focus-visible:opacity-100',
          !isSelected && 'opacity-0 group-hover/chip:opacity-100',
          tab.closeDisabled && 'hidden',
        )}
      />
    </div>
  )
}
