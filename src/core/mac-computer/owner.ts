import { type DeviceBinding, isSameBinding } from '#machine/device/binding.ts'
import type { LocalComputerObservation } from '#machine/device/control-protocol.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { type ComputerDriver, ComputerDriverShutdownError, isGranted, type MacComputerAccess } from './access.ts'

/** Watches over the program that controls the screen, where a build carries one. */
export interface ComputerOwner {
  /** Throws once its lease is no longer current. */
  observation(): LocalComputerObservation
  observe(local: LocalDeviceStatus | null): void
  close(): Promise<void>
}

export interface ComputerFactory {
  (options: { binding: DeviceBinding; signal: AbortSignal; assertCurrent(): void }): ComputerOwner
}

interface Attempt {
  readonly lifetime: AbortController
  opening: Promise<void>
  driver: ComputerDriver | null
}

interface OwnerOptions extends MacComputerAccess {
  readonly binding: DeviceBinding
  readonly signal: AbortSignal
  assertCurrent(): void
}

export interface MacComputerOwner extends ComputerOwner {
  /** Settles when what follows from it has started or ended. */
  observe(local: LocalDeviceStatus | null): Promise<void>
}

const isWantedBy = (local: LocalDeviceStatus | null, binding: DeviceBinding) =>
  local?.enabled === true &&
  local.access === 'machine' &&
  local.computer?.enabled === true &&
  local.binding !== undefined &&
  isSameBinding(local.binding, binding)

/** Runs the driver while the device service wants it and the person's session is open: never two of them at once. */
export function createComputerOwner(options: OwnerOptions): MacComputerOwner {
  const { signal, session, permissions, open } = options
  const binding = structuredClone(options.binding)
  let attempt: Attempt | null = null
  /** Each start waits for all ends before it. */
  let stopped: Promise<void> = Promise.resolve()
  let isClosed = false
  let isWanted = false
  let hasFailed = false
  /** A driver may still run, so none may be started any more. */
  let needsAttention = false
  let wasUsable: boolean | null = null

  function assertCurrent(): void {
    signal.throwIfAborted()
    options.assertCurrent()
  }

  function isUsable(): boolean {
    const usable = isGranted(permissions()) && session.state() === 'available'
    // A computer that can be used again earns a fresh start.
    if (usable && wasUsable === false && !needsAttention) hasFailed = false
    wasUsable = usable
    return usable
  }

  function noteShutdown(error: unknown): void {
    if (error instanceof ComputerDriverShutdownError) needsAttention = true
  }

  function stop(): void {
    const ended = attempt
    if (!ended) return
    attempt = null
    ended.lifetime.abort(new Error('Computer owner changed'))
    const before = stopped
    stopped = (async () => {
      await before
      await ended.opening.catch(() => undefined)
      try {
        await ended.driver?.close()
      } catch (error) {
        needsAttention = true
        throw error
      }
    })()
    ignoreFailure(stopped)
  }

  async function run(own: Attempt, before: Promise<void>): Promise<void> {
    const lifetime = AbortSignal.any([signal, own.lifetime.signal])
    const check = () => {
      if (lifetime.aborted || isClosed || attempt !== own || !isWanted || !isUsable()) {
        throw new Error('Computer owner changed')
      }
    }
    try {
      await before
      check()
      own.driver = await open({ signal: lifetime, assertCurrent: check })
      if (attempt === own) check()
    } catch (error) {
      noteShutdown(error)
      if (attempt === own) {
        hasFailed = true
        stop()
      }
      if (needsAttention) throw error
    }
  }

  function start(): void {
    if (attempt || isClosed || !isWanted || hasFailed || needsAttention) return
    assertCurrent()
    if (!isUsable()) return
    const own: Attempt = { lifetime: new AbortController(), opening: Promise.resolve(), driver: null }
    attempt = own
    own.opening = run(own, stopped)
    ignoreFailure(own.opening)
  }

  function followSession(): void {
    if (isClosed || signal.aborted) return
    try {
      assertCurrent()
      if (isUsable()) start()
      else stop()
    } catch {
      stop()
    }
  }

  const unsubscribe = session.subscribe(followSession)
  function end(): void {
    isClosed = true
    unsubscribe()
    stop()
  }
  signal.addEventListener('abort', end, { once: true })

  function stateNow(): Pick<LocalComputerObservation, 'state' | 'endpoint'> {
    const usable = isUsable()
    if (needsAttention) return { state: 'attention' }
    if (!usable) {
      stop()
      const state = session.state()
      return { state: state === 'available' ? 'permission-required' : state }
    }
    const driver = attempt?.driver
    try {
      driver?.assertCurrent()
    } catch {
      hasFailed = true
      stop()
    }
    if (isClosed || !isWanted || hasFailed) return { state: 'unavailable' }
    return driver ? { state: 'ready', endpoint: driver.endpoint } : { state: 'starting' }
  }

  return {
    observation() {
      assertCurrent()
      const { accessibility, screenRecording } = permissions()
      return { v: 1, ...stateNow(), accessibility, screenRecording }
    },
    observe(local) {
      if (isClosed) return stopped
      assertCurrent()
      isWanted = isWantedBy(local, binding)
      if (isWanted) {
        start()
      } else {
        hasFailed = false
        stop()
      }
      return attempt?.opening ?? stopped
    },
    async close() {
      signal.removeEventListener('abort', end)
      end()
      await stopped
    },
  }
}

/** Undefined where no build carries a driver, or no system has one. */
export const createComputerOwnerFactory = (access: MacComputerAccess | null): ComputerFactory | undefined =>
  access ? (lease) => createComputerOwner({ ...access, ...lease }) : undefined
