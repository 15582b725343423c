import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import type { ConnectFlow } from '#ui/agent/integrations/connect/connect-flow.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Plus, Search } from '#ui/base/kit/icons/registry.ts'
import { InputGroup, InputGroupAddon, InputGroupInput } from '#ui/base/kit/input-group.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AppConnectionsPage } from '#ui/state/api/records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { AccountsDialog } from './accounts-dialog.tsx'
import { AddMcpServerForm } from './add-mcp-form.tsx'
import { countIn, createStoreSearch, type StoreCard, unlistedApps } from './catalogue.ts'
import { CategoryBrowser } from './category-browser.tsx'
import { addMcpServer, mcpDraftOf } from './mcp-draft.ts'
import { OrganizationAppCard, ProviderCard } from './provider-card.tsx'
import type { StoreActions } from './use-store-actions.ts'

export const mcpAction = 'mcp'
export const couldNotConnect = 'Could not connect. Try again.'

/** The form stands open for whoever has begun to add a server at an earlier visit. */
function useMcpPanel(data: WorkspaceCache) {
  const draft = mcpDraftOf(useRow(data.storeDrafts, 'mcp')?.value)
  const [isOpen, setIsOpen] = useState<boolean | null>(null)
  if (isOpen === null && draft && (draft.key ?? (draft.body.name || draft.body.url))) setIsOpen(true)
  return { isMcpOpen: isOpen ?? false, setIsMcpOpen: setIsOpen, mcpName: draft?.body.name ?? '' }
}

export interface AvailableAppsProps {
  data: WorkspaceCache
  organizationId: string
  organizationSlug: string
  page: AppConnectionsPage
  flow: ConnectFlow
  actions: StoreActions
}

/** What the organization has connected, and everything that it could connect. */
export function AvailableApps({ data, organizationId, organizationSlug, page, flow, actions }: AvailableAppsProps) {
  const { api } = useWorkspace()
  const { pending, failure, run, clearFailure } = actions
  const isAdmin = page.can_manage ?? false
  const [search, setSearch] = useState('')
  const { isMcpOpen, setIsMcpOpen, mcpName } = useMcpPanel(data)
  const [addedMcp, setAddedMcp] = useState<string | null>(null)
  const [openToolkit, setOpenToolkit] = useState<string | null>(null)
  const [isDialogOpen, setIsDialogOpen] = useState(false)
  const searchStore = useMemo(() => createStoreSearch(page), [page])
  const catalogue = useMemo(() => searchStore(search), [searchStore, search])
  const withAccounts = useMemo(() => new Set(page.connections.map(({ toolkit }) => toolkit)), [page])
  const openEntry = [...page.catalog, ...unlistedApps(page)].find(({ toolkit }) => toolkit === openToolkit)
  const isBusy = pending !== null
  const searchField = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // Whoever opens the Store looks for something. Meanwhile they may have gone on to something else.
    const store = searchField.current?.closest('section')
    if (store === document.activeElement) searchField.current?.focus({ preventScroll: true })
  }, [])

  const openAccounts = useCallback(
    (toolkit: string) => {
      clearFailure()
      setOpenToolkit(toolkit)
      setIsDialogOpen(true)
    },
    [clearFailure],
  )

  const renderCard = (card: StoreCard) => {
    if (card.kind === 'organization') {
      const { key } = card.app
      const path = `/${encodeURIComponent(organizationSlug)}/agents/integrations/${key}`
      return (
        <OrganizationAppCard
          app={card.app}
          isBusy={isBusy}
          onOpen={() => run(`organization-${key}`, async () => pageBridge.openWebPath?.(path))}
        />
      )
    }
    const { toolkit } = card.entry
    return (
      <ProviderCard
        entry={card.entry}
        connectedCount={countIn(page.connected_counts, toolkit)}
        pendingCount={countIn(page.pending_counts, toolkit)}
        hasAccounts={withAccounts.has(toolkit)}
        isAdmin={isAdmin}
        isBusy={isBusy}
        onOpen={openAccounts}
      />
    )
  }

  return (
    <>
      <div className="sticky top-0 z-10 -mx-2 flex flex-wrap gap-2 bg-bg px-2 py-2">
        <InputGroup variant="soft" className="min-w-40 flex-1">
          <InputGroupAddon>
            <Icon icon={Search} size="sm" />
          </InputGroupAddon>
          <InputGroupInput
            ref={searchField}
            type="search"
            aria-label="Search integrations and accounts"
            placeholder="Search by integration or account name"
            maxLength={200}
            value={search}
            onValueChange={setSearch}
            onKeyDown={(event) => {
              if (event.key !== 'Escape' || search === '') return
              event.preventDefault()
              setSearch('')
            }}
          />
        </InputGroup>
        {isAdmin && (
          <Button
            variant="outline"
            icon={Plus}
            disabled={isBusy}
            aria-expanded={isMcpOpen}
            className="text-ui-compact"
            onClick={() => setIsMcpOpen(!isMcpOpen)}
          >
            Add MCP server
          </Button>
        )}
      </div>
      <Text as="p" size="sm" tone="subtle">
        {isAdmin
          ? 'Authorization opens in your browser. Accounts update when you come back.'
          : 'An organization admin can connect apps and MCP servers.'}
      </Text>
      {isAdmin && isMcpOpen && (
        <div className="mt-4 rounded-xl border border-line p-5">
          <AddMcpServerForm
            data={data}
            error={failure?.key === mcpAction ? failure.error : null}
            isConnecting={pending === mcpAction}
            isBusy={isBusy}
            added={addedMcp}
            onEdit={() => {
              clearFailure()
              setAddedMcp(null)
            }}
            onConnect={() =>
              run(mcpAction, async () => {
                await addMcpServer({ api, organizationId, data, flow })
                setAddedMcp(mcpName)
                // Its card is shown, whatever was searched for before.
                setSearch('')
              })
            }
          />
        </div>
      )}
      <div className="pt-5">
        <CategoryBrowser catalogue={catalogue} search={search} renderCard={renderCard} />
      </div>
      {openEntry && (
        <AccountsDialog
          entry={openEntry}
          accounts={page.connections.filter(({ toolkit }) => toolkit === openToolkit)}
          isAdmin={isAdmin}
          pending={pending}
          error={failure && failure.key !== mcpAction ? errorText(failure.error, couldNotConnect) : null}
          isOpen={isDialogOpen}
          onClose={() => setIsDialogOpen(false)}
          onAdd={() => run(openEntry.toolkit, () => flow.connect({ ...openEntry, ownership: 'organization' }))}
          onReconnect={(account) => run(account.id, () => flow.authorize(account))}
        />
      )}
    </>
  )
}
