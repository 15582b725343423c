import { useEffect, useState } from 'react'
import type { EgressRouteRequest, EgressRouteState } from '#bridge/agent-browsers.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { DeviceSwitch } from '../section-parts.tsx'

export interface PreferDesktopIpSwitchProps {
  request: EgressRouteRequest
  /** What the service says, where this computer knows nothing newer. */
  remote: EgressRouteState
}

const notRead = 'Browser routing is unavailable. Reopen Devices to try again.'
const notChanged = 'The routing preference could not be changed. Try again.'

function statusText(isEnabled: boolean, isConnected: boolean): string {
  if (isConnected) return 'Using a connected desktop’s IP.'
  if (isEnabled) return 'Using the sandbox IP. Switches automatically when a desktop connects.'
  return 'Using the sandbox IP.'
}

/** Sends an agent's web traffic through a computer of its people, or no longer. */
export function PreferDesktopIpSwitch({ request, remote }: PreferDesktopIpSwitchProps) {
  const { organizationId, agentId, generation } = request
  const [local, setLocal] = useState<EgressRouteState | null>(null)
  const [hasFailed, setHasFailed] = useState(false)
  const { pending, error, run } = useAction()

  useEffect(() => {
    const { browserEgress } = pageBridge
    let isOver = false
    // What was heard is newer than what was asked for before.
    let hasNews = false
    const stop = browserEgress?.subscribe(({ enabled, connected, ...about }) => {
      const isOther =
        about.agentId !== agentId || about.organizationId !== organizationId || about.generation !== generation
      if (isOther) return
      hasNews = true
      setLocal({ enabled, connected })
    })
    async function ask(): Promise<void> {
      try {
        const state = (await browserEgress?.status({ organizationId, agentId, generation })) ?? null
        if (!isOver && !hasNews) setLocal(state)
      } catch {
        if (!isOver && !hasNews) setHasFailed(true)
      }
    }
    void ask()
    return () => {
      isOver = true
      stop?.()
    }
  }, [organizationId, agentId, generation])

  async function change(enabled: boolean): Promise<void> {
    setHasFailed(false)
    await run(async (signal) => {
      try {
        const state = await pageBridge.browserEgress!.set(request, enabled)
        if (!signal.aborted) setLocal(state)
      } catch (cause) {
        // What was wished is not what is.
        if (!signal.aborted) setLocal(null)
        throw new Error(notChanged, { cause })
      }
    }, notChanged)
  }

  const isEnabled = local?.enabled ?? remote.enabled
  const isConnected = isEnabled && (local?.connected === true || remote.connected)
  return (
    <DeviceSwitch
      label="Prefer desktop IP"
      description={pending ? 'Changing browser route…' : statusText(isEnabled, isConnected)}
      error={error ?? (hasFailed ? notRead : null)}
      disabled={pending}
      checked={isEnabled}
      onChange={(next) => void change(next)}
    />
  )
}
