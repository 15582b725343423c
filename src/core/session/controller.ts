import type { SessionStatus, SignInStep } from '#bridge/records.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { createSignInHolder, type ReadCredentials, type SessionCredentials } from '../service/credentials.ts'
import type { SignInApi, SignInIntent } from './sign-in-api.ts'
import type { SessionStorage } from './stored-session.ts'

export const signInErrorMessages: Record<SignInStep, string> = {
  preparation: 'This computer could not finish disconnecting. Restart Quillmar and try again.',
  connection: 'Could not reach Quillmar. Check your connection and try again.',
  browser: 'Could not open your browser. Check your default browser and try again.',
  approval: 'Sign-in could not finish. Try again in your browser.',
  storage: 'Could not save your sign-in. Restart Quillmar and try again.',
}

const restoreErrorMessage = 'Saved sign-in could not be opened. Sign in again.'

interface SessionCollaborators {
  readonly storage: SessionStorage
  readonly api: SignInApi
  openBrowser(address: string): Promise<void>
  delay(ms: number, signal: AbortSignal): Promise<void>
  /** Counts evenly, whatever happens to the clock. */
  now(): number
  changed(status: SessionStatus): void
  /** May refuse a change by throwing. */
  beforeChange?(): void | Promise<void>
  /**
   * Tears down what belongs to the sign-in that is about to go. Also without credentials: a saved sign-in that could not
   * be opened left its services running.
   */
  beforeClear?(): void | Promise<void>
}

export interface SessionController {
  getStatus(): SessionStatus
  readonly getCredentials: ReadCredentials
  /** Never rejects: the outcome is the status. Takes as long as the person needs to open a locked keyring. */
  restore(): Promise<void>
  /** Settles when the status is no longer that of before the restore. */
  restored(): Promise<void>
  /** Settles when the flow has ended in any way; never rejects: the outcome is the status. */
  signIn(intent?: SignInIntent): Promise<void>
  /** Rejects when the sign-out was refused. */
  signOut(): Promise<void>
  /** The same, after the service has ended the sign-in. */
  expire(): Promise<void>
}

export function createSessionController(collaborators: SessionCollaborators): SessionController {
  const { storage, api, openBrowser, delay, now, changed, beforeChange, beforeClear } = collaborators
  const storageSteps = createSerialQueue()
  const signIns = createSignInHolder()
  let status: SessionStatus = { state: 'signed_out' }
  /** Whoever finds it moved after a wait was overtaken, and touches nothing any more. */
  let revision = 0
  let activeFlow: AbortController | null = null
  let pendingSignOut: Promise<void> | null = null
  let restoring: Promise<void> = Promise.resolve()
  /** It may open at the next start, so it stays until a new one takes its place or the person signs out. */
  let hasUnopenedRecord = false

  function setStatus(next: SessionStatus): void {
    status = next
    changed(next)
  }

  function hold(next: SessionCredentials): void {
    signIns.replace(next)
    setStatus({ state: 'signed_in', userId: next.userId, organizationId: next.organizationId })
  }

  async function signOutSettled(): Promise<void> {
    while (pendingSignOut) await pendingSignOut.catch(() => undefined)
  }

  async function restore(): Promise<void> {
    await signOutSettled()
    const ownRevision = ++revision
    try {
      const stored = await storage.read()
      if (revision !== ownRevision) return
      if (stored) return hold(stored)
      signIns.replace(null)
      setStatus({ state: 'signed_out' })
    } catch {
      hasUnopenedRecord = true
      if (revision === ownRevision) setStatus({ state: 'error', message: restoreErrorMessage })
    }
  }

  function clearOpenedRecord(): Promise<void> {
    return storageSteps.run(async () => {
      if (!hasUnopenedRecord) await storage.clear()
    })
  }

  async function runFlow(
    intent: SignInIntent,
    signal: AbortSignal,
    isOvertaken: () => boolean,
    enter: (step: SignInStep) => void,
  ): Promise<void> {
    await beforeChange?.()
    if (isOvertaken()) return
    await beforeClear?.()
    if (isOvertaken()) return
    signIns.replace(null)
    setStatus({ state: 'signing_in' })
    await clearOpenedRecord()
    if (isOvertaken()) return

    enter('connection')
    const started = await api.start(signal, intent)
    if (isOvertaken()) return
    const expiry = now() + started.validMs
    if (!Number.isFinite(expiry)) throw new Error('Invalid login expiry')

    enter('browser')
    await openBrowser(started.verificationUrl)

    enter('approval')
    while (!isOvertaken()) {
      if (now() >= expiry) throw new Error('Login expired')
      const approved = await api.exchange(started, signal)
      if (isOvertaken()) return
      if (approved) {
        enter('storage')
        await storageSteps.run(async () => {
          if (isOvertaken()) return
          await storage.write(approved)
          hasUnopenedRecord = false
        })
        if (!isOvertaken()) hold(approved)
        return
      }
      await delay(Math.min(Math.max(started.pollSeconds, 1), 30) * 1000, signal)
    }
  }

  async function signIn(intent: SignInIntent = 'signin'): Promise<void> {
    await signOutSettled()
    if (activeFlow) return
    const flow = new AbortController()
    activeFlow = flow
    const ownRevision = ++revision
    const isOvertaken = () => revision !== ownRevision
    let step: SignInStep = 'preparation'
    try {
      await runFlow(intent, flow.signal, isOvertaken, (next) => (step = next))
    } catch {
      if (!isOvertaken()) setStatus({ state: 'error', step, message: signInErrorMessages[step] })
    } finally {
      if (activeFlow === flow) activeFlow = null
    }
  }

  async function endSession(isExpired: boolean): Promise<void> {
    // Asked first: a refused sign-out must leave a running sign-in alone.
    await beforeChange?.()
    revision++
    // Whoever gives up a new sign-in does not sign out of the saved one.
    if (!activeFlow) hasUnopenedRecord = false
    activeFlow?.abort()
    activeFlow = null
    // A sign-in that waits for the person has done so already.
    if (status.state !== 'signing_in') await beforeClear?.()
    signIns.replace(null)
    setStatus({ state: 'signed_out', ...(isExpired && { isExpired }) })
    await clearOpenedRecord()
  }

  function end(isExpired: boolean): Promise<void> {
    pendingSignOut ??= endSession(isExpired).finally(() => {
      pendingSignOut = null
    })
    return pendingSignOut
  }

  return {
    getStatus: () => status,
    getCredentials: signIns.read,
    restore: () => (restoring = restore()),
    restored: () => restoring,
    signIn,
    signOut: () => end(false),
    expire: () => end(true),
  }
}
