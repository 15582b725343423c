import type { SessionChangeSteps } from './session-change.ts'

/**
 * How the services beyond the window and the sign-in (devices, browsers, Local agents) take part in the life of the
 * core. Each hook is called at its fixed place in an order that the composition owns.
 */
export interface Neighbours {
  readonly sessionSteps?: Omit<
    SessionChangeSteps,
    'setBackgroundThrottling' | 'closeStreams' | 'closeBrowserViews' | 'resetNotifications' | 'announce'
  >
  /** Throws the sentence that refuses a change of the sign-in. */
  beforeSessionChange?(): void
  beforeSessionClear?(): Promise<void>
  /** Settles when the lock of the old sign-in's keys has settled. */
  signedOut?(): Promise<void>
  connectDevice?(): void
  disconnectDevice?(): void
  closePageWork?(): void
  resumed?(): void
  prepareUpdate?(): Promise<void>
  recoverUpdate?(): Promise<void>
  /** False abandons the quit. */
  confirmQuit?(): Promise<boolean>
  beforeQuit?(): Promise<void>
  willQuit?(): void
}
