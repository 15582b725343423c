import type { LocalStartupStatus } from '#bridge/local-agents.ts'
import { isObject } from '#shared/checks.ts'
import { agrees, type Ask } from '../../ask.ts'
import type { LocalStartup } from './startup.ts'

/** What the page may do with it. The person is asked before something that runs at login ends. */
export function createStartupSwitches(options: {
  readonly startup: LocalStartup
  readonly ask: Ask
  /** Throws while nobody is signed in. */
  assertSignedIn(): void
  isLeaving(): boolean
  /** Starts the host that ended with the service. */
  ensureRunning(): Promise<void>
}) {
  const { startup, ask, assertSignedIn, isLeaving } = options

  function guard(): void {
    assertSignedIn()
    if (isLeaving()) throw new Error('Wait for Desktop to finish restarting before changing background operation')
  }

  /** False when the person would rather keep it. */
  async function confirmStop(): Promise<boolean> {
    if (!(await startup.enabled())) return true
    const isWanted = await agrees(ask, {
      title: 'Turn off Local agent startup?',
      message: 'Stop starting Local agents at login?',
      note: 'The login service stops now and may interrupt an active Local run. Your conversations are kept.',
      agree: 'Turn off startup',
    })
    guard()
    return isWanted
  }

  return {
    status(): Promise<LocalStartupStatus> {
      assertSignedIn()
      return startup.status()
    },
    async set(isEnabled: unknown): Promise<LocalStartupStatus> {
      guard()
      if (typeof isEnabled !== 'boolean') throw new Error('Invalid Local startup preference')
      if (!isEnabled && !(await confirmStop())) return startup.status()
      const status = await startup.set(isEnabled)
      if (!isEnabled) await options.ensureRunning()
      return status
    },
    /** Null when the person declined. */
    async setBackground(input: unknown): Promise<boolean | null> {
      guard()
      const isEnabled = isObject(input) ? input.enabled : null
      if (typeof isEnabled !== 'boolean') throw new Error('Invalid background preference')
      if (!isEnabled && !(await confirmStop())) return null
      return startup.setBackground(isEnabled)
    },
  }
}
