import { type ReactNode, type Ref, useRef } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { BrandMark } from '#ui/base/kit/brand-mark.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from '#ui/base/kit/input-group.tsx'
import { appsButtonId } from '../apps/apps-button.ts'
import { createButtonId } from '../creation/create-button.ts'
import { hasControlsInHeader, SidebarToggle } from './sidebar-toggle.tsx'

export interface NavigationHeaderProps {
  platform: string | undefined
  collapsed: boolean
  onToggleCollapsed: () => void
  canGoBack: boolean
  canGoForward: boolean
  goBack: () => void
  goForward: () => void
  /** What is searched for; null while the search is closed. */
  search: string | null
  onSearch: (search: string | null) => void
  expand: () => void
  /** Without it, no apps can be shown. */
  apps?: { readonly open: boolean; readonly toggle: () => void } | undefined
  /** Undefined while the person can create nothing. */
  create: (() => void) | undefined
  /** Where Windows shows the buttons, in place of the rail; null until that place is there. */
  titleBarSlot?: Element | null
}

const searchLabel = 'Search agents'

export function NavigationHeader(props: NavigationHeaderProps) {
  const { platform, collapsed, search, onSearch, expand, titleBarSlot } = props
  const searchButton = useRef<HTMLButtonElement>(null)
  const searchField = useRef<HTMLInputElement>(null)
  const openSearch = () => {
    flushSync(() => {
      expand()
      onSearch('')
    })
    searchField.current?.focus()
  }
  const closeSearch = () => {
    onSearch(null)
    searchButton.current?.focus()
  }
  const buttons = <HeaderButtons {...props} {...{ openSearch, closeSearch, searchButton }} />
  return (
    <>
      {platform === 'win32' ? titleBarSlot && createPortal(buttons, titleBarSlot) : buttons}
      {search !== null && !collapsed && hasControlsInHeader(platform) && (
        <InputGroup size="md" variant="hairline" className="mb-2 shrink-0 rounded-lg text-ui-md">
          <InputGroupAddon>
            <Icon icon={iconRegistry.Search} size="sm" />
          </InputGroupAddon>
          <InputGroupInput
            ref={searchField}
            type="search"
            aria-label={searchLabel}
            placeholder="Search agents…"
            value={search}
            onValueChange={onSearch}
            onKeyDown={(event) => {
              if (event.key === 'Escape') closeSearch()
              if (event.key !== 'Enter' || !search || event.nativeEvent.isComposing) return
              // The first one that was found opens, and its message box must not get the line break.
              event.preventDefault()
              document.querySelector<HTMLElement>('[data-slot=agent-roster-row]')?.click()
            }}
            className="[&::-webkit-search-cancel-button]:hidden"
          />
          <InputGroupAddon align="end">
            <InputGroupButton icon={iconRegistry.X} label="Close search" onClick={closeSearch} />
          </InputGroupAddon>
        </InputGroup>
      )}
    </>
  )
}

interface HeaderButtonsProps extends NavigationHeaderProps {
  openSearch: () => void
  closeSearch: () => void
  searchButton: Ref<HTMLButtonElement>
}

function HeaderButtons({
  platform,
  collapsed,
  onToggleCollapsed,
  canGoBack,
  canGoForward,
  goBack,
  goForward,
  search,
  apps,
  create,
  openSearch,
  closeSearch,
  searchButton,
}: HeaderButtonsProps) {
  const isSearching = search !== null && !collapsed
  return (
    <Row>
      {hasControlsInHeader(platform) && (
        <>
          {platform !== 'win32' && <BrandMark className="me-auto ms-2.5 group-data-collapsed/navigation:hidden" />}
          <SidebarToggle platform={platform} collapsed={collapsed} onToggle={onToggleCollapsed} />
          <span className="contents group-data-collapsed/navigation:hidden">
            <IconButton
              icon={iconRegistry.ArrowLeft}
              label="Back"
              size="compact"
              disabled={!canGoBack}
              onClick={goBack}
            />
            <IconButton
              icon={iconRegistry.ArrowRight}
              label="Forward"
              size="compact"
              disabled={!canGoForward}
              onClick={goForward}
            />
            <IconButton
              ref={searchButton}
              icon={iconRegistry.Search}
              label={searchLabel}
              size="compact"
              aria-expanded={isSearching}
              onClick={isSearching ? closeSearch : openSearch}
            />
          </span>
        </>
      )}
      {apps && (
        <IconButton
          id={appsButtonId}
          icon={iconRegistry.LayoutGrid}
          label="Apps"
          title="Apps your agents built"
          size="compact"
          pressed={apps.open}
          onClick={apps.toggle}
          // Beside the toggle, the folded rail has room for one more button.
          className={hasControlsInHeader(platform) ? 'group-data-collapsed/navigation:hidden' : undefined}
        />
      )}
      <IconButton
        id={createButtonId}
        icon={iconRegistry.Plus}
        label="New Orlet"
        size="compact"
        disabled={!create}
        onClick={create}
      />
    </Row>
  )
}

const Row = ({ children }: { children: ReactNode }) => (
  <div className="desktop-drag relative z-31 flex h-14 shrink-0 items-center justify-end gap-0.5 pe-1 group-data-collapsed/navigation:justify-center group-data-collapsed/navigation:pe-0">
    {children}
  </div>
)
