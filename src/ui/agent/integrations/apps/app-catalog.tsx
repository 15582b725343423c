import { useMemo, useRef, useState } from 'react'
import { Callout } from '#ui/base/kit/callout.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Search } from '#ui/base/kit/icons/registry.ts'
import { InputGroup, InputGroupAddon, InputGroupInput } from '#ui/base/kit/input-group.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { ToggleGroup, ToggleGroupItem } from '#ui/base/kit/toggle-group.tsx'
import { integrationPresentation } from '#ui/conversation/integrations/presentation.ts'
import type { AppConnectionsPage, CatalogEntry } from '#ui/state/api/records.ts'
import { AppLogo } from '../accounts/account-row.tsx'
import { ConnectButton } from '../accounts/connect-button.tsx'
import { CardBody, CardGrid } from '../card-grid/card-grid.tsx'
import { placeSections } from '../card-grid/layout.ts'
import { useGridView } from '../card-grid/use-grid-view.ts'
import { matchesWords, searchWords } from '../search-words.ts'

export interface AppCatalogProps {
  page: AppConnectionsPage
  agentName: string
  /** The toolkits that are being connected. */
  busy: ReadonlySet<string>
  /** Of the last action, which may have been about something else. */
  failure: { readonly key: string; readonly message: string } | null
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Whenever the person does something here. */
  onUse: () => void
  onConnect: (app: CatalogEntry, ownership: string) => void
}

/** The apps that an agent does not have yet. */
export function AppCatalog({ agentName, isOpen, onOpenChange, onUse, ...props }: AppCatalogProps) {
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => {
        onUse()
        onOpenChange(open)
      }}
    >
      <DialogContent size="lg" height="lg" onPointerDownCapture={onUse} onKeyDownCapture={onUse} onWheelCapture={onUse}>
        <DialogHeader>
          <DialogTitle>Add an integration</DialogTitle>
          <DialogDescription>Connect an account, then turn it on for {agentName}.</DialogDescription>
        </DialogHeader>
        <CatalogContent agentName={agentName} {...props} />
      </DialogContent>
    </Dialog>
  )
}

const all = 'all'
const categoryOf = ({ toolkit }: CatalogEntry): string => integrationPresentation(toolkit)?.category ?? 'Other'

function offeredApps({ catalog, added_toolkits: added = [] }: AppConnectionsPage): CatalogEntry[] {
  const known = new Set(added)
  return catalog.filter((app) => app.can_create_account !== false && !known.has(app.toolkit))
}

/** The kind of account that the person adds for this app; null when they cannot connect it. */
function ownershipFor(page: AppConnectionsPage, toolkit: string): string | null {
  const own = page.connect_as_by_toolkit ?? {}
  const kind = Object.hasOwn(own, toolkit) ? own[toolkit] : page.connect_as
  return typeof kind === 'string' ? kind : null
}

const measures = { rowHeight: 100, headHeight: 0, gap: 0 }
const breakpoints = [560]

function CatalogContent({
  page,
  agentName,
  busy,
  failure,
  onConnect,
}: Omit<AppCatalogProps, 'isOpen' | 'onOpenChange' | 'onUse'>) {
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState(all)
  const grid = useRef<HTMLDivElement>(null)
  const view = useGridView(grid, breakpoints)
  const offered = useMemo(() => offeredApps(page), [page])
  const categories = useMemo(() => [...new Set(offered.map(categoryOf))], [offered])
  const words = searchWords(search)
  const shown = offered.filter(
    (app) =>
      (category === all || categoryOf(app) === category) &&
      matchesWords(words, app.name, app.toolkit, integrationPresentation(app.toolkit)?.category),
  )
  const [place] = placeSections([shown.length], view, measures)
  return (
    <>
      <div className="flex shrink-0 flex-col gap-2 px-5 pb-3">
        <InputGroup variant="soft">
          <InputGroupAddon>
            <Icon icon={Search} size="sm" />
          </InputGroupAddon>
          <InputGroupInput
            type="search"
            aria-label="Find integrations"
            placeholder="Search integrations…"
            autoFocus
            maxLength={200}
            value={search}
            onValueChange={setSearch}
          />
        </InputGroup>
        <div className="-mx-1 overflow-x-auto px-1 pt-1 pb-2">
          <ToggleGroup
            variant="plain"
            size="sm"
            aria-label="Category"
            value={[category]}
            onValueChange={([next]) => setCategory((next as string | undefined) ?? all)}
          >
            <ToggleGroupItem value={all} className="h-control-sm">
              All
            </ToggleGroupItem>
            {categories.map((each) => (
              <ToggleGroupItem key={each} value={each} className="h-control-sm">
                {each}
              </ToggleGroupItem>
            ))}
          </ToggleGroup>
        </div>
        {failure && page.catalog.some(({ toolkit }) => toolkit === failure.key) && (
          <Callout tone="danger" description={failure.message} />
        )}
      </div>
      <DialogBody className="[scrollbar-gutter:stable]">
        <div ref={grid}>
          {shown.length === 0 ? (
            <Text as="p" role="status" tone="muted" className="py-10 text-center">
              No matching integrations.
            </Text>
          ) : (
            <CardGrid
              label="Integrations"
              cards={shown}
              keyOf={({ toolkit }) => toolkit}
              columns={view.columns}
              rowHeight={measures.rowHeight}
              place={place!}
            >
              {(app) => {
                const as = ownershipFor(page, app.toolkit)
                const hasNoTools = app.certification === 'unavailable' && !app.agent_tools
                const about = app.disabled_reason ?? integrationPresentation(app.toolkit)?.description
                return (
                  <CardBody className="gap-2">
                    <div className="flex items-center gap-3">
                      <AppLogo toolkit={app.toolkit} />
                      <div className="min-w-0 flex-1">
                        <Text as="h3" weight="medium" truncate title={app.name}>
                          {app.name}
                        </Text>
                        <Text as="p" size="sm" tone="muted" truncate>
                          {categoryOf(app)}
                        </Text>
                      </div>
                      <ConnectButton
                        name={app.name}
                        toolkit={app.toolkit}
                        agentName={agentName}
                        as={as}
                        isPrivateAgent={page.private_agent ?? false}
                        isBusy={busy.has(app.toolkit)}
                        isDisabled={app.disabled_reason !== undefined || hasNoTools}
                        onConnect={() => as !== null && onConnect(app, as)}
                      />
                    </div>
                    {about && (
                      <Text as="p" size="sm" tone="muted" lines={2} title={about}>
                        {about}
                      </Text>
                    )}
                  </CardBody>
                )
              }}
            </CardGrid>
          )}
        </div>
      </DialogBody>
    </>
  )
}
