import { useEffect, useRef, useState } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AppConnection, AppConnectionsPage } from '#ui/state/api/records.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { LoadFailure } from '../../panel/load-failure.tsx'
import { AppLogo, AppRow, CancelSignInButton } from '../accounts/account-row.tsx'
import { ConnectionRow } from '../accounts/connection-row.tsx'
import {
  accountsPageUrl,
  canManageConnection,
  connectionStatusDetail,
  manageConnectionLabel,
} from '../accounts/texts.ts'
import { useConnectFlow } from '../connect/use-connect-flow.ts'
import { AppCatalog } from './app-catalog.tsx'
import { groupConnections, type HeldAccess } from './group-connections.ts'
import { useKeyedActions } from './use-keyed-actions.ts'

export interface AgentAppsProps {
  /** The catalogue to add apps from; without it, the list stands alone. */
  catalog?: { readonly isOpen: boolean; readonly onOpenChange: (isOpen: boolean) => void }
  onTry?: (prompt: string) => void
  /** Reads what else shows these accounts. */
  onChanged?: () => Promise<unknown>
}

const noneHeld: HeldAccess = new Map()

/** Whoever goes through the switches is done, or has stopped to look. */
const restMs = 3000

/** The accounts that one agent uses or could use. */
export function AgentApps({ catalog, onTry, onChanged }: AgentAppsProps) {
  const { data, organizationId, agent } = usePanelHost()
  const { api } = useWorkspace()
  const inspector = data.inspector(agent.id)
  const row = useRow(inspector.integrations, agent.id)
  const state = useLoadState(inspector.integrations)
  const page = row?.value
  const { busy, failure, run } = useKeyedActions('Could not update app access.')
  const [switched, setSwitched] = useState<string | null>(null)
  /** A row that moved at once would bring another switch to where the person is about to press the next one. */
  const [held, setHeld] = useState(noneHeld)
  useEffect(() => {
    const rest = setTimeout(() => setHeld(noneHeld), restMs)
    return () => clearTimeout(rest)
  }, [held])
  /** The app that the person waits for in the catalogue; null once they have gone on there. */
  const awaited = useRef<string | null>(null)
  const refresh = () => Promise.all([inspector.integrations.utils.refetch({ throwOnError: true }), onChanged?.()])
  const agentId = page?.can_manage ? agent.id : undefined
  const flow = useConnectFlow({ organizationId, agentId, refresh })

  const change = (connection: AppConnection, action: () => Promise<unknown>) =>
    run(connection.id, async () => {
      try {
        await action()
      } catch (error) {
        // Somebody else may have changed or removed the account, and the next try needs to know.
        void inspector.integrations.utils.refetch()
        throw error
      }
    })
  const cancel = (connection: AppConnection) =>
    change(connection, async () => {
      const client = connection.ownership === 'personal' ? api.personal : api.store
      await client.remove({ organizationId, connectionId: connection.id })
      await refresh()
    })
  const openAccounts = (connection: AppConnection) =>
    run(connection.id, async () => {
      if (page?.accounts_path) await pageBridge.openWebPath?.(accountsPageUrl(page.accounts_path, connection))
    })

  return (
    <section aria-label="Integrations" className="flex flex-col gap-2">
      {(failure || state === 'failed') && (
        <div className="flex flex-col gap-2 px-2">
          {failure && <Callout tone="danger" description={failure.message} />}
          {state === 'failed' && (
            <LoadFailure
              error="Could not load app connections."
              onRetry={() => void inspector.integrations.utils.refetch()}
            />
          )}
        </div>
      )}
      {state === 'loading' && (
        <Text as="p" role="status" tone="muted" className="px-2">
          Loading app connections…
        </Text>
      )}
      {state === 'ready' && !page && (
        <Text as="p" tone="muted" className="px-2">
          Integrations are not available for this organization.
        </Text>
      )}
      {page && page.connections.length > 0 && !page.can_manage && (
        <Text as="p" tone="muted" className="px-2 text-pretty">
          Only this agent’s managers can change which apps it uses.
        </Text>
      )}
      {page &&
        groupConnections(page.connections, held).map(({ title, connections }) => (
          <section key={title} aria-label={title}>
            <Text as="h3" size="sm" tone="subtle" className="px-2 pt-2 pb-1">
              {title}
            </Text>
            <ul>
              {connections.map((connection) =>
                connection.status === 'active' ? (
                  <ConnectionRow
                    key={connection.id}
                    connection={connection}
                    agentName={agent.name}
                    isPrivateAgent={page.private_agent ?? false}
                    isBusy={busy.has(connection.id)}
                    canManage={page.can_manage ?? false}
                    isFollowed={switched === connection.id}
                    onToggle={(isOn) => {
                      setSwitched(connection.id)
                      setHeld(new Map(held).set(connection.id, held.get(connection.id) ?? connection.access))
                      void change(connection, () => inspector.updateIntegration(connection.id, isOn))
                    }}
                    onTry={onTry}
                    manageAccount={
                      canManageConnection(connection) &&
                      page.accounts_path && (
                        <Button
                          variant="link"
                          className="text-ui-compact"
                          onClick={onFirstClick(() => openAccounts(connection))}
                        >
                          Manage account
                        </Button>
                      )
                    }
                  />
                ) : (
                  <BrokenConnectionRow
                    key={connection.id}
                    connection={connection}
                    isBusy={busy.has(connection.id)}
                    onContinue={() => void change(connection, () => flow.authorize(connection))}
                    onCancel={() => void cancel(connection)}
                    onManage={page.accounts_path ? () => void openAccounts(connection) : undefined}
                  />
                ),
              )}
            </ul>
          </section>
        ))}
      {page?.connections.length === 0 && (
        <Text as="p" tone="muted" className="px-2 text-pretty">
          {catalog && offersCatalog(page)
            ? `Nothing connected yet. Add an integration so ${agent.name} can work in the tools you use.`
            : 'Nothing connected yet.'}
        </Text>
      )}
      {catalog && page && offersCatalog(page) && (
        <AppCatalog
          page={page}
          agentName={agent.name}
          busy={busy}
          failure={failure}
          isOpen={catalog.isOpen}
          onOpenChange={catalog.onOpenChange}
          onUse={() => {
            awaited.current = null
          }}
          onConnect={(app, ownership) => {
            awaited.current = app.toolkit
            void run(app.toolkit, async () => {
              await flow.connect({ ...app, ownership })
              // Its row tells how the sign-in goes.
              if (awaited.current === app.toolkit) catalog.onOpenChange(false)
            })
          }}
        />
      )}
    </section>
  )
}

export const offersCatalog = (page: AppConnectionsPage): boolean => page.connect_as !== undefined

interface BrokenConnectionRowProps {
  connection: AppConnection
  isBusy: boolean
  onContinue: () => void
  onCancel: () => void
  onManage: (() => void) | undefined
}

/** An account that the person has to do something about. */
function BrokenConnectionRow({ connection, isBusy, onContinue, onCancel, onManage }: BrokenConnectionRowProps) {
  const { status, toolkit, name } = connection
  const isOpenSignIn = status === 'pending' || status === 'error'
  return (
    <AppRow
      logo={<AppLogo toolkit={toolkit} />}
      name={name}
      detail={connectionStatusDetail(connection, 'Finish in your browser')}
      isAlert={status === 'error'}
      wraps
    >
      {isOpenSignIn && connection.can_reconnect && (
        <Button
          variant="outline"
          size="compact"
          busy={isBusy}
          aria-label={`${status === 'pending' ? 'Continue' : 'Try again'}: ${name}`}
          onClick={onFirstClick(onContinue)}
        >
          {status === 'pending' ? 'Continue' : 'Try again'}
        </Button>
      )}
      {isOpenSignIn && connection.can_delete && (
        <CancelSignInButton connection={connection} isBusy={isBusy} onCancel={onCancel} />
      )}
      {!isOpenSignIn && canManageConnection(connection) && onManage && (
        <Button
          variant="outline"
          size="compact"
          disabled={isBusy}
          aria-label={`${manageConnectionLabel(connection)}: ${name}`}
          onClick={onFirstClick(onManage)}
        >
          {manageConnectionLabel(connection)}
        </Button>
      )}
    </AppRow>
  )
}
