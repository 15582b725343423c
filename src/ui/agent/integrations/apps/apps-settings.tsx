import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Plus } from '#ui/base/kit/icons/registry.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { HeaderActions } from '../../panel/header-actions.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { useAccountSync } from '../connect/use-account-sync.ts'
import { AgentApps, offersCatalog } from './agent-apps.tsx'

/** The apps of the agent, with the catalogue to add more. */
export function AppsSettings() {
  const { data, organizationId, agent, tryInComposer } = usePanelHost()
  const { integrations } = data.inspector(agent.id)
  const page = useRow(integrations, agent.id)?.value
  const [isBrowsing, setIsBrowsing] = useState(false)
  useAccountSync({
    organizationId,
    connections: () => integrations.get(agent.id)?.value?.connections ?? [],
    refresh: () => integrations.utils.refetch({ throwOnError: true }),
  })
  return (
    <>
      {page && offersCatalog(page) && (
        <HeaderActions>
          <Button
            variant="outline"
            size="compact"
            icon={Plus}
            aria-label="Add an integration"
            onClick={() => setIsBrowsing(true)}
          >
            Add
          </Button>
        </HeaderActions>
      )}
      <div className="-mx-2">
        <AgentApps catalog={{ isOpen: isBrowsing, onOpenChange: setIsBrowsing }} onTry={tryInComposer} />
      </div>
    </>
  )
}
