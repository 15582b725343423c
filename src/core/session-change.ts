import type { SessionStatus } from '#bridge/records.ts'

/**
 * What must follow every change of the sign-in, in the order of this record. The optional steps belong to services that
 * take part once they exist.
 */
export interface SessionChangeSteps {
  resumeHostedCodex?(): void
  /** Locks the hosted inference of the old sign-in; a signed-in status then refreshes it. */
  lockInference?(status: SessionStatus): void
  closeApprovalWatcher?(): void
  setBackgroundThrottling(on: boolean): void
  reconnectDevice?(): void
  closeStreams(): void
  closeBrowserViews(): void
  closeCoordinationListener?(): void
  closeMcpSignIns?(): void
  stopEgress?(): void
  resetNotifications(): void
  /** Advances the generation and tells the page, before a link that waited for this sign-in goes out. */
  announce(): void
  startEgress?(): void
  closeBrowserOperations?(): void
  refreshBrowserOperationsDevice?(): void
}

export function followSessionChange(status: SessionStatus, steps: SessionChangeSteps): void {
  const isSignedIn = status.state === 'signed_in'
  if (isSignedIn) steps.resumeHostedCodex?.()
  steps.lockInference?.(status)
  steps.closeApprovalWatcher?.()
  steps.setBackgroundThrottling(!(isSignedIn && status.organizationId !== null))
  if (isSignedIn) steps.reconnectDevice?.()
  steps.closeStreams()
  steps.closeBrowserViews()
  steps.closeCoordinationListener?.()
  steps.closeMcpSignIns?.()
  steps.stopEgress?.()
  steps.resetNotifications()
  steps.announce()
  if (isSignedIn) steps.startEgress?.()
  steps.closeBrowserOperations?.()
  steps.refreshBrowserOperationsDevice?.()
}
