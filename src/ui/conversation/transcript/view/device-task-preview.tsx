import { codingToolNames } from '#ui/base/common/coding-tools.ts'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Badge } from '#ui/base/kit/badge.tsx'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { DeviceActivity } from '#ui/state/conversation/types.ts'
import { AgentMarkdown } from '../../markdown/agent-markdown.tsx'

const statuses: Record<DeviceActivity['status'], { label: string; tone: 'strong' | 'success' | 'danger' | 'warning' }> =
  {
    running: { label: 'Working', tone: 'strong' },
    completed: { label: 'Completed', tone: 'success' },
    failed: { label: 'Failed', tone: 'danger' },
    cancelled: { label: 'Cancelled', tone: 'strong' },
    unknown: { label: 'Outcome unknown', tone: 'warning' },
  }

export interface LocalDeviceTaskPreviewProps {
  activity: DeviceActivity
  reconnecting: boolean
  onOpenLink?: ((url: string) => void) | undefined
  allowRemoteImages?: boolean | undefined
}

/** What a program on somebody's computer does for the agent, as it writes. */
export function LocalDeviceTaskPreview({
  activity,
  reconnecting,
  onOpenLink,
  allowRemoteImages,
}: LocalDeviceTaskPreviewProps) {
  const { device_name, provider, status, text, truncated } = activity
  const isRunning = status === 'running'
  const { label, tone } = statuses[status]
  return (
    <CollapsibleRoot defaultOpen className="min-w-0 rounded-xl border border-line">
      <CollapsibleTrigger variant="row" chevron className="px-3 py-2 text-ui-compact">
        <span className="flex min-w-0 flex-1 items-center gap-2">
          <Icon icon={iconRegistry.Computer} tone="muted" />
          <span title={device_name} className="truncate">
            {device_name}
          </span>
          <Text size="sm" tone="muted" className="shrink-0">
            {codingToolNames[provider]}
          </Text>
          <Badge size="sm" tone={tone}>
            {isRunning && reconnecting ? 'Reconnecting…' : label}
          </Badge>
          {isRunning && !reconnecting && <DotGridSpinner />}
        </span>
      </CollapsibleTrigger>
      <CollapsiblePanel timing="transcript">
        <ScrollArea
          autoHide
          followEnd
          fade="both"
          viewportClassName="h-auto max-h-72"
          viewportProps={{
            role: 'region',
            'aria-label': `Local ${codingToolNames[provider]} output preview`,
            tabIndex: 0,
          }}
          contentClassName="px-4 pb-3"
        >
          <AgentMarkdown
            text={text}
            onOpenLink={onOpenLink}
            allowRemoteImages={allowRemoteImages}
            className="text-ui-compact"
          />
          <Text as="p" size="sm" tone="subtle" className="pt-2">
            {truncated ? 'Preview limit reached. The task result is reported separately.' : 'Local output preview.'}
          </Text>
        </ScrollArea>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}
