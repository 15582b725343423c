import { useEffect, useEffectEvent, useState } from 'react'
import { isAccessLost } from '#shared/api-error.ts'
import type { BrowserTarget } from '#ui/base/shell/settings-dialogs.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import type { AgentComputer } from '#ui/state/api/agent-computer-records.ts'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import { DeviceSection } from '../section-parts.tsx'
import { PreferDesktopIpSwitch } from './prefer-desktop-ip-switch.tsx'

const pollMs = 5000

export interface BrowserNetworkSectionProps {
  /** Whoever shows another agent's gives this another key. */
  target: BrowserTarget
  api: Pick<WorkspaceApi, 'computer'>
}

/** Through whose network an agent's computer browses the web. */
export function BrowserNetworkSection({ target, api }: BrowserNetworkSectionProps) {
  const { request, name } = target
  /** Null when nothing is to be known. */
  const [computer, setComputer] = useState<AgentComputer | null>()

  const read = useEffectEvent(async (signal: AbortSignal) => {
    const { organizationId, agentId } = request
    try {
      const now = await api.computer({ organizationId, agentId, signal })
      if (!signal.aborted) setComputer(now)
    } catch (error) {
      if (!signal.aborted) setComputer((last) => (isAccessLost(error) ? null : (last ?? null)))
    }
  })
  useEffect(() => pollWhileVisible((signal) => read(signal), pollMs), [])

  if (computer?.can_control === false) return null
  const isReady = computer?.state === 'ready'
  return (
    <DeviceSection title="Browser network" description={`For ${name}`}>
      {isReady && computer.browser_egress ? (
        <PreferDesktopIpSwitch request={request} remote={computer.browser_egress} />
      ) : (
        <p role="status" className="py-2 text-ui-compact text-fg-muted">
          {computer === undefined && 'Checking browser network…'}
          {computer && !isReady && 'Start this agent’s computer to change its browser network.'}
          {(computer === null || isReady) && 'Browser network settings are unavailable.'}
        </p>
      )}
    </DeviceSection>
  )
}
