import { useEffect, useState, useSyncExternalStore } from 'react'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { createAgentComputerController, type ControllerOptions } from './controller.ts'
import type { AgentComputerController, ComputerSection, ComputerSnapshot } from './snapshot.ts'
import { trackComputerActivity } from './track-activity.ts'

/** Whether somebody sits before the window. */
export const isAttended = () => isPageSeen() && document.hasFocus()

/** Returns the function that ends it. */
export function onAttendanceChange(listener: () => void): () => void {
  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('focus', listener, { signal })
  window.addEventListener('blur', listener, { signal })
  signal.addEventListener('abort', onAttentionChange(listener))
  return () => listening.abort()
}

export interface ComputerOptions extends Pick<ControllerOptions, 'organizationId' | 'agentId' | 'remembered'> {
  readonly api: WorkspaceApi
  readonly section: ComputerSection
  /** Whether still pictures are wanted from the beginning. */
  readonly preview: boolean
  readonly working: boolean
}

/** The computer of one agent, followed for as long as the component is there. It keeps to its first options. */
export function useComputer({
  section,
  preview,
  working,
  ...options
}: ComputerOptions): readonly [AgentComputerController, ComputerSnapshot] {
  const [controller] = useState(() => createAgentComputerController(options))
  useEffect(() => {
    const stopTracking = trackComputerActivity(controller, document)
    const report = () => controller.setVisible(isAttended())
    const stopReports = onAttendanceChange(report)
    report()
    void controller.open(section, { preview })
    return () => {
      stopTracking()
      stopReports()
      controller.close()
    }
  }, [controller, section, preview])
  useEffect(() => controller.setAgentWorking(working), [controller, working])
  return [controller, useSyncExternalStore(controller.subscribe, controller.getSnapshot)]
}
