import { createDriverSessions, driverCallFor } from '#machine/computer-driver.ts'
import type { LocalComputerObservation } from '#machine/device/control-protocol.ts'
import type { LocalPermissions } from '#machine/device/local-permissions.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { LocalComputerStatus } from '#shared/device-status.ts'
import type { DeviceWork } from '../cloud/work.ts'
import type { PreparedCommand } from './system-commands.ts'

/** Lets agents see and operate the screen, through the driver that an owner of this service runs. */
export interface Screen {
  prepare(work: DeviceWork, request: JsonObject): PreparedCommand
  /** Undefined where nobody offers that, and while agents may not use the whole machine. */
  status(setup: LocalPermissions): LocalComputerStatus | undefined
}

const longestName = 200

export function createScreen(observed: () => LocalComputerObservation | null): Screen {
  const sessions = createDriverSessions()
  const running = new Set<NonNullable<LocalComputerStatus['activity']>>()

  function stateOf({ state }: LocalComputerObservation, isEnabled: boolean): string {
    if (state === 'attention') return state
    const isUp = state === 'ready' || state === 'starting'
    if (!isEnabled) return isUp ? 'stopping' : 'paused'
    if (running.size > 0) return 'active'
    return state === 'ready' ? 'available' : state
  }

  return {
    prepare:
      ({ agent_name: agentName, principal_name: userName, admission }, request) =>
      async (_folder, signal) => {
        const { endpoint, state } = observed() ?? {}
        if (!endpoint) throw new Error(`Computer control is not ready on this computer (${state ?? 'unavailable'})`)
        // With a name that fills the whole answer, the person could not see whom to stop.
        const activity = { agentName: agentName.slice(0, longestName), userName: userName.slice(0, longestName) }
        running.add(activity)
        try {
          // One agent must not go on where another one is at work.
          const answer = await sessions.call(endpoint, admission.grant_id, driverCallFor(request), signal)
          if (!answer.isError) return answer
          throw new Error(answer.content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n'))
        } finally {
          running.delete(activity)
        }
      },
    status({ access, roots, computerEnabled: enabled = true }) {
      const computer = observed()
      if (!computer || access !== 'machine' || roots.length === 0) return undefined
      const { accessibility, screenRecording } = computer
      const [activity] = running
      return {
        state: stateOf(computer, enabled),
        enabled,
        canResume: !enabled,
        ...(activity && { activity }),
        permissions: { accessibility, screenRecording },
      }
    },
  }
}
