import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { Device } from '#ui/state/api/device-records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { ConnectThisComputer } from './add-device-panel.tsx'
import { AgentsSection } from './agents-section.tsx'
import { UserBrowserAccessSection } from './browser-access.tsx'
import { ControlMessagesSection } from './control-messages.tsx'
import { ProjectsSection } from './projects-section.tsx'
import { Alert, DeviceListGroup, DeviceSwitch, Note } from './section-parts.tsx'
import { AgentSessionsSection } from './sessions-section.tsx'
import { AgentAccessControl, CodingToolsSection, useLocalDevice } from './this-computer/local-controls.tsx'
import { thisComputerOf } from './this-computer/this-computer.ts'
import type { ThisComputerControl } from './this-computer/use-this-computer.ts'

export interface DeviceDetailsProps {
  data: WorkspaceCache
  device: Device
  /** Null for every other computer. */
  own: ThisComputerControl | null
}

/** All settings of one computer. */
export function DeviceDetails({ data, device, own }: DeviceDetailsProps) {
  if (device.revoked_at !== undefined) return <Note className="py-2">This computer has been revoked.</Note>
  return own ? <OwnDetails data={data} device={device} own={own} /> : <SharedDetails data={data} device={device} />
}

/** With what its own device service says and does. */
function OwnDetails({ data, device, own }: DeviceDetailsProps & { own: ThisComputerControl }) {
  const local = thisComputerOf(data).device(device.id)
  const state = useLocalDevice(local)
  const isClosed = state.status !== null && !state.status.binding
  const pick = pageBridge.pickDeviceProjectFolders
  return (
    <>
      {(isClosed || own.offer) && <ConnectThisComputer {...own.connect} isClosed={isClosed} />}
      {(state.status || (own.status && pageBridge.setDeviceBackground)) && (
        <DeviceListGroup label="This computer">
          {state.status && <AgentAccessControl device={local} state={state} />}
          {own.status && pageBridge.setDeviceBackground && (
            <DeviceSwitch
              label="Keep this computer connected"
              description={own.status.message ?? 'Start at login so agents can work after you close Quillmar.'}
              checked={own.status.enabled}
              disabled={!own.status.canChange || own.status.pending || own.isBusy}
              onChange={(isEnabled) => void own.connection.setBackground(isEnabled)}
            />
          )}
        </DeviceListGroup>
      )}
      {(state.isLost || state.hasChangeFailed) && (
        <Alert>Could not confirm local permissions. Reconnect this computer and try again.</Alert>
      )}
      <SharedDetails data={data} device={device} browse={pick && (() => pick(device.id))} />
      <CodingToolsSection device={local} state={state} />
    </>
  )
}

interface SharedDetailsProps extends Pick<DeviceDetailsProps, 'data' | 'device'> {
  browse?: (() => Promise<readonly string[] | null>) | undefined
}

/** What the service keeps of a computer. Older records lack some of it. */
function SharedDetails({ data, device, browse }: SharedDetailsProps) {
  const { id, user_browser_access: browserAccess, project_visibility: projects } = device
  const { control_delivery_policy: delivery, control_spawn_policy: sessions } = device
  const registry = data.devices()
  return (
    <>
      {browserAccess !== undefined && (
        <UserBrowserAccessSection deviceId={id} access={browserAccess} registry={registry} />
      )}
      {delivery && <ControlMessagesSection data={data} deviceId={id} policy={delivery} />}
      {sessions && <AgentSessionsSection deviceId={id} policy={sessions} registry={registry} />}
      {projects && <ProjectsSection device={device} saved={projects} registry={registry} browse={browse} />}
      <AgentsSection data={data} device={device} />
    </>
  )
}
