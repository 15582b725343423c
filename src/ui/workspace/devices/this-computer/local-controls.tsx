import { useEffect, useSyncExternalStore } from 'react'
import type { DevicePermission } from '#bridge/devices.ts'
import type { LocalComputerStatus } from '#shared/device-status.ts'
import { HarnessIcon } from '#ui/agent/models/harness-icon.tsx'
import { codingToolName } from '#ui/base/common/coding-tools.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Laptop, Terminal } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { DeviceListGroup, DeviceListRow, DeviceSection, DeviceSwitch, Footnote, Note } from '../section-parts.tsx'
import type { LocalDevice, LocalDeviceState } from './local-device.ts'
import { accessDescriptions, accessFootnotes, codingToolTexts, computerControlTexts } from './texts.ts'

/** The state of this computer's own device service, kept fresh. */
export function useLocalDevice(device: LocalDevice): LocalDeviceState {
  useEffect(() => device.follow(), [device])
  return useSyncExternalStore(device.subscribe, device.getSnapshot)
}

export interface LocalControlProps {
  device: LocalDevice
  state: LocalDeviceState
}

/** Whether agents may run anything here, and where. */
export function AgentAccessControl({ device, state: { status, isChangingTasks, isLost } }: LocalControlProps) {
  if (!status) return null
  const { enabled, access, roots, binding } = status
  const isWhole = access === 'machine'
  const isDisabled = isChangingTasks || isLost
  return (
    <>
      <DeviceSwitch
        label="Agent access"
        description={accessDescriptions[enabled ? 'on' : 'off'][isWhole || !binding ? 'machine' : 'projects']}
        checked={enabled}
        // Whoever wants to stop agents can do so at any time.
        disabled={enabled ? isChangingTasks : isDisabled}
        onChange={(next) => void device.allowTasks(next)}
      />
      {enabled && !isWhole && (
        <div className="-mt-1.5 flex items-start gap-3 pb-2">
          <ul aria-label="Projects for local commands" className="min-w-0 flex-1">
            {roots.map((root) => (
              <li key={root} title={root} className="truncate font-mono text-ui-sm leading-5 text-fg-muted">
                {root}
              </li>
            ))}
          </ul>
          <Button
            variant="outline"
            size="compact-xs"
            disabled={isDisabled}
            focusableWhenDisabled
            onClick={() => void device.allowTasks(true)}
          >
            {isChangingTasks ? 'Updating…' : 'Change projects'}
          </Button>
        </div>
      )}
      {binding && (enabled || !isWhole) && (
        <Footnote className="pb-2.5">{accessFootnotes[isWhole ? 'machine' : 'projects']}</Footnote>
      )}
    </>
  )
}

export function CodingToolsSection({ device, state }: LocalControlProps) {
  const { providers = [], computer } = state.status ?? {}
  return (
    <>
      {providers.length > 0 && (
        <DeviceSection
          title="Coding tools"
          description="Programs agents can run here. Status is checked when this computer connects."
        >
          <DeviceListGroup label="Coding tools">
            {providers.map((tool) => {
              const { badge, tone = 'strong', description } = codingToolTexts(tool)
              return (
                <DeviceListRow key={tool.provider}>
                  {tool.provider === 'mivet' ? (
                    <Icon icon={Terminal} tone="muted" className="mx-px" />
                  ) : (
                    <HarnessIcon provider={tool.provider} />
                  )}
                  <div className="min-w-0 flex-1">
                    <Text weight="medium">{codingToolName(tool.provider) ?? tool.provider}</Text>
                    {tool.version && (
                      <Text size="sm" tone="muted" mono tabular>
                        {' '}
                        v{tool.version}
                      </Text>
                    )}
                    <Note>{description}</Note>
                  </div>
                  <Badge tone={tone}>{badge}</Badge>
                </DeviceListRow>
              )
            })}
          </DeviceListGroup>
        </DeviceSection>
      )}
      {computer && (
        <ComputerControlSection
          status={computer}
          pending={state.isChangingControl}
          disabled={state.isLost}
          onChange={(enabled) => void device.allowControl(enabled)}
          onPermission={(permission) => void device.requestPermission(permission)}
        />
      )}
    </>
  )
}

const permissions = [
  { id: 'accessibility', label: 'Accessibility', member: 'accessibility' },
  { id: 'screen-recording', label: 'Screen Recording', member: 'screenRecording' },
] as const

interface ComputerControlSectionProps {
  status: LocalComputerStatus
  pending: boolean
  disabled: boolean
  onChange: (enabled: boolean) => void
  onPermission: (permission: DevicePermission) => void
}

function buttonLabel({ state, activity, enabled }: LocalComputerStatus, pending: boolean): string {
  if (state === 'stopping') return 'Stopping…'
  if (pending) return 'Updating…'
  if (activity) return 'Stop control'
  return enabled ? 'Pause control' : 'Resume control'
}

function ComputerControlSection({ status, pending, disabled, onChange, onPermission }: ComputerControlSectionProps) {
  const { state, enabled, canResume, activity } = status
  const { badge, tone = 'strong', status: sentence } = computerControlTexts(state)
  const user = activity?.userName ? ` · ${activity.userName}` : ''
  return (
    <section aria-labelledby="computer-control" className="mt-5">
      <div className="flex min-h-control-sm flex-wrap items-center gap-2">
        <Icon icon={Laptop} />
        <Text as="h4" id="computer-control" weight="semibold">
          Computer control
        </Text>
        <Badge tone={tone}>{badge}</Badge>
        <Button
          variant={activity ? 'danger' : 'outline'}
          size="compact"
          className="ms-auto"
          // Whoever wants the mouse back can have it, also while the status cannot be read.
          disabled={pending || state === 'stopping' || (!enabled && !canResume)}
          focusableWhenDisabled
          onClick={onFirstClick(() => onChange(!enabled))}
        >
          {buttonLabel(status, pending)}
        </Button>
      </div>
      <p role="status" className="pt-1 pb-2 text-ui-compact text-pretty wrap-anywhere text-fg-muted">
        {activity && state === 'active'
          ? `${activity.agentName || 'An authorized agent'}${user} has an active control request.`
          : sentence}
      </p>
      {pageBridge.requestDeviceComputerPermission && (
        <DeviceListGroup label="macOS permissions">
          {permissions.map(({ id, label, member }) => (
            <DeviceListRow key={id}>
              <Text className="flex-1">{label}</Text>
              {status.permissions[member] === false ? (
                <Button
                  variant="ghost"
                  size="compact"
                  disabled={disabled || pending}
                  focusableWhenDisabled
                  onClick={() => onPermission(id)}
                >
                  Allow {label}
                </Button>
              ) : (
                <Text tone="muted">{status.permissions[member] ? 'Granted' : 'Checking…'}</Text>
              )}
            </DeviceListRow>
          ))}
        </DeviceListGroup>
      )}
    </section>
  )
}
