import { useEffect, useState } from 'react'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { LoadFailure } from '../../panel/load-failure.tsx'
import { MacCard } from './mac-card.tsx'
import { MachineForm } from './machine-form.tsx'
import { PermissionGate } from './permission-gate.tsx'
import { ResetSandbox, RuntimeForm } from './runtime-form.tsx'

const loadFailure = 'Could not load configuration.'
const preparingReadMs = 5000

/** The computer on which the agent works. */
export function ComputerSettings() {
  return (
    <PermissionGate what="computer">
      <Computer />
    </PermissionGate>
  )
}

function Computer() {
  const { api, call } = usePanelAgent()
  const [status, setStatus] = useState<string | null>(null)
  const { control: runtimeControl, ...runtime } = useRecordControl(
    (signal) => api.sidebar.runtime({ ...call, signal }),
    loadFailure,
  )
  const { control: machineControl, ...machine } = useRecordControl(
    (signal) => api.sandboxes.settings({ ...call, signal }),
    loadFailure,
  )
  // What was said of the last change must not stand beside the failure of this one.
  if (status !== null && (runtime.pending || machine.pending)) setStatus(null)
  const isPreparing = runtime.data?.state === 'preparing'
  useEffect(
    () =>
      isPreparing
        ? pollWhileVisible(() => runtimeControl.load(undefined, { quiet: true }), preparingReadMs)
        : undefined,
    [isPreparing, runtimeControl],
  )

  const machineChanged = (message: string) => {
    setStatus(message)
    void runtimeControl.load()
  }
  const canManageMachine = machine.data?.can_manage === true
  const hasMachines = machine.data && (machine.data.selection !== null || machine.data.integrations.length > 0)
  const canReset = runtime.data?.can_reset && runtime.data.can_manage

  return (
    <div className="flex flex-col gap-6">
      {status && (
        <Text as="p" role="status" size="sm" tone="muted">
          {status}
        </Text>
      )}
      <SettingsSection title="Environment">
        {!runtime.data && runtime.error && (
          <LoadFailure error={runtime.error} onRetry={() => void runtimeControl.load()} />
        )}
        {!runtime.data && runtime.loading && (
          <Text as="p" role="status" tone="muted">
            Loading the computer’s settings…
          </Text>
        )}
        {runtime.data && <RuntimeForm state={runtime} control={runtimeControl} onSaved={setStatus} />}
        {machine.data && canManageMachine && runtime.data?.profile !== 'macos' && (
          <MacCard
            machine={machine.data}
            onConnected={(next) => {
              machineControl.replace(next)
              machineChanged('Switched to Mac')
            }}
            onFailed={() => {
              void machineControl.load()
              void runtimeControl.load()
            }}
          />
        )}
        {canReset && <ResetSandbox control={runtimeControl} onSaved={setStatus} />}
      </SettingsSection>
      {!machine.data && machine.error && (
        <LoadFailure error={machine.error} onRetry={() => void machineControl.load()} />
      )}
      {hasMachines && (
        <SettingsSection title="Machine">
          <MachineForm
            state={machine}
            control={machineControl}
            onSaved={() => machineChanged('Machine profile saved. The next sandbox operation uses this workspace.')}
            // Only the answer may have been lost, and then the environment is another one.
            onFailed={() => void runtimeControl.load(undefined, { quiet: true })}
          />
        </SettingsSection>
      )}
    </div>
  )
}
