import { useEffect, useRef } from 'react'
import { AgentApps } from '#ui/agent/integrations/apps/agent-apps.tsx'
import { useAccountSync } from '#ui/agent/integrations/connect/use-account-sync.ts'
import { useConnectFlow } from '#ui/agent/integrations/connect/use-connect-flow.ts'
import { usePossiblePanelHost } from '#ui/agent/panel/panel-host.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { mergeById } from '#ui/state/api/merge-by-id.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { AvailableApps } from './available-apps.tsx'
import type { StoreActions } from './use-store-actions.ts'

/** The column in which every section of the Store stands. */
export const storeColumn = 'mx-auto w-full max-w-276 px-8 max-[999px]:px-5'
export const storeSection = `${storeColumn} pt-3 pb-10`

export interface AppsAndServersProps {
  data: WorkspaceCache
  organizationId: string
  actions: StoreActions
}

/** The organization's apps and servers, and below them those of the selected agent. */
export function AppsAndServers({ data, organizationId, actions }: AppsAndServersProps) {
  const agent = usePossiblePanelHost()?.agent
  const collection = data.store()
  const page = useRow(collection, 'store')?.value
  const state = useLoadState(collection)
  const refetch = () => collection.utils.refetch({ throwOnError: true })
  const refresh = async () => {
    await refetch()
    await data.queryClient.invalidateQueries({ queryKey: ['integrations', organizationId] })
  }
  const flow = useConnectFlow({ organizationId, refresh })
  useAccountSync({
    organizationId,
    connections: () =>
      mergeById(
        collection.get('store')?.value?.connections ?? [],
        (agent && data.inspector(agent.id).integrations.get(agent.id)?.value?.connections) ?? [],
      ),
    refresh,
  })
  useEffect(() => {
    const read = () => void collection.utils.refetch()
    addEventListener('focus', read)
    return () => removeEventListener('focus', read)
  }, [collection])
  const slug = useShell(({ me }) => me?.organizations.find(({ id }) => id === organizationId)?.slug)
  const agentApps = useRef<HTMLDivElement>(null)
  const { pending, run } = actions
  return (
    <ScrollArea autoHide className="flex-1" contentClassName={storeSection}>
      <div className="flex flex-wrap items-center gap-1">
        <Text as="h2" weight="semibold" className="grow">
          Available apps
        </Text>
        {page && agent && (
          <Button
            variant="ghost"
            size="compact"
            title={`Apps of ${agent.name}`}
            className="max-w-60 min-w-0"
            onClick={() => {
              agentApps.current?.scrollIntoView({ block: 'start' })
              agentApps.current?.focus({ preventScroll: true })
            }}
          >
            <span className="truncate">Apps of {agent.name}</span>
          </Button>
        )}
        <Button
          variant="ghost"
          size="compact"
          icon={RefreshCw}
          flush="end"
          disabled={pending !== null}
          focusableWhenDisabled
          onClick={() => run('refresh', refetch)}
        >
          Refresh
        </Button>
      </div>
      {state === 'failed' && (
        <Callout tone="danger" description="Could not load the store. Try refreshing." className="mt-2" />
      )}
      {state === 'loading' && (
        <Text as="p" role="status" tone="muted" className="py-3">
          Loading apps…
        </Text>
      )}
      {state === 'ready' && !page && (
        <Text as="p" tone="muted" className="py-3">
          Apps and MCPs are not available for this organization.
        </Text>
      )}
      {page && (
        <AvailableApps
          data={data}
          organizationId={organizationId}
          organizationSlug={slug ?? organizationId}
          page={page}
          flow={flow}
          actions={actions}
        />
      )}
      {page && agent && (
        <div ref={agentApps} tabIndex={-1} className="scroll-mt-8 pt-10 outline-none">
          <Text as="h2" weight="semibold" dir="auto" className="px-2 wrap-anywhere">
            Apps of {agent.name}
          </Text>
          <AgentApps key={agent.id} onChanged={refetch} />
        </div>
      )}
    </ScrollArea>
  )
}
