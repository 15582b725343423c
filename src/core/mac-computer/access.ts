import type { LocalComputerObservation } from '#machine/device/control-protocol.ts'
import type { ScreenPermissions } from '#platform/contract.ts'

/* How a Mac lends its screen: through a driver in the application's own bundle, while the person's session is open. */

/** Asks the system anew each time, and never the person. */
export type ReadComputerPermissions = () => ScreenPermissions

export type SessionState = 'available' | 'locked' | 'sleeping' | 'session-unavailable'

export interface SessionMonitor {
  state(): SessionState
  /** After each lock, unlock, suspend and resume. Gives what ends it. */
  subscribe(listener: () => void): () => void
}

export type ComputerEndpoint = NonNullable<LocalComputerObservation['endpoint']>

/** A running driver. Once its check has failed it never recovers. */
export interface ComputerDriver {
  readonly endpoint: ComputerEndpoint
  assertCurrent(): void
  /** Settles when the driver has ended for sure. */
  close(): Promise<void>
}

export interface DriverLifetime {
  readonly signal: AbortSignal
  assertCurrent(): void
}

export interface MacComputerAccess {
  readonly session: SessionMonitor
  readonly permissions: ReadComputerPermissions
  open(lifetime: DriverLifetime): Promise<ComputerDriver>
}

/** The driver may still run, so no other one may be started. */
export class ComputerDriverShutdownError extends Error {
  override readonly name = 'ComputerDriverShutdownError'
}

export const isGranted = ({ accessibility, screenRecording }: ScreenPermissions): boolean =>
  accessibility && screenRecording

export const permissionsMissing = 'Allow Accessibility and Screen Recording for Quillmar'
