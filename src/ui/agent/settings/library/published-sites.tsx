import { useRecordControl } from '#ui/base/common/record-control.ts'
import { formatDayAndYear } from '#ui/base/common/times.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Globe } from '#ui/base/kit/icons/registry.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ListItem } from '#ui/base/kit/list-item.tsx'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { mergeById } from '#ui/state/api/merge-by-id.ts'
import type { PublishedSite } from '#ui/state/api/records.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

const audiences = { public: 'Public', org: 'Organization', private: 'Owner only' }

/** The pages that an agent published on the web. */
export function PublishedSites() {
  const { openLink } = usePanelHost()
  const { api, call } = usePanelAgent()
  const { data, loading, error, control } = useRecordControl(
    (signal) => api.sidebar.sites({ ...call, signal }),
    'Could not load Quillmar Pages. Try again.',
  )
  const next = data?.pagination?.next
  const loadMore = () =>
    void control.load(async (signal, shown) => {
      const page = await api.sidebar.sites({ ...call, cursor: next, signal })
      return { ...page, items: mergeById(shown?.items ?? [], page.items) }
    })
  return (
    <SettingsSection
      title="Quillmar Pages"
      action={
        <Button
          variant="ghost"
          size="compact"
          flush="end"
          disabled={loading}
          focusableWhenDisabled
          onClick={() => void control.load()}
        >
          {error ? 'Retry' : 'Refresh'}
        </Button>
      }
    >
      {error && <Callout tone="danger" description={error} />}
      {data?.items.length === 0 && (
        <Text as="p" tone="muted">
          Pages and apps this agent publishes appear here.
        </Text>
      )}
      {data && data.items.length > 0 && (
        <div className="-mx-2 flex flex-col gap-1">
          {data.items.map((site) => (
            <SiteRow key={site.id} site={site} onOpen={() => openLink(site.url)} />
          ))}
          {next && (
            <Button variant="ghost" size="compact" disabled={loading} onClick={loadMore}>
              {loading ? 'Loading…' : 'More sites'}
            </Button>
          )}
        </div>
      )}
    </SettingsSection>
  )
}

function SiteRow({ site, onOpen }: { site: PublishedSite; onOpen: () => void }) {
  const { name, url, visibility, https, deployments_count, deployed_at } = site
  const published = [deployments_count !== undefined && `Version ${deployments_count}`, formatDayAndYear(deployed_at)]
  return (
    <ListItem
      density="panel"
      leading={<Icon icon={Globe} tone="muted" />}
      title={
        <span title={url} className="text-ui-md">
          {name}
        </span>
      }
      description={new URL(url).host}
      details={
        <Text size="sm" tone="subtle">
          {published.filter(Boolean).join(' · ')}
        </Text>
      }
      trailing={
        <span className="flex flex-col items-end gap-1">
          {visibility && <Badge size="sm">{audiences[visibility]}</Badge>}
          {https === 'pending' && <Badge size="sm">HTTPS pending</Badge>}
          {https === 'failed' && (
            <Badge size="sm" tone="warning">
              HTTPS unavailable
            </Badge>
          )}
        </span>
      }
      onClick={onOpen}
    />
  )
}
