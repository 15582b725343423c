import { isAbsolute } from 'node:path'
import { isServiceAbsent, SilentDeviceService } from '#machine/device/control-client.ts'
import type { ApprovalDecision, LocalApprovalRequest } from '#machine/device/control-protocol.ts'
import { hasAtMostBytes } from '#shared/checks.ts'
import { type Clock, pause, systemClock } from '#shared/clock.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import { abortable } from '#shared/abortable.ts'
import { singleFlight } from '#shared/single-flight.ts'
import { type LocalDeviceAccess, type LocalSetup, LocalSetupRefused } from './local-access.ts'

export interface WatcherQuestions {
  /** What agents may use here. Null when the person decides nothing. */
  setup(signal: AbortSignal): Promise<LocalSetup | null>
  prompt(request: LocalApprovalRequest, signal: AbortSignal): Promise<ApprovalDecision>
}

/** Puts the device service's questions to the person, and carries out what they set for agents on this computer. */
export interface LocalApprovalWatcher {
  enable(): Promise<void>
  /** For a computer that was just connected by the person: asks once, and keeps whatever was set before. */
  initialize(): Promise<void>
  disable(): Promise<void>
  /** Rejects when the watching ends. */
  watch(): Promise<never>
  /** Settles when nothing of it runs any more. */
  close(): Promise<void>
}

const pollMs = 500
/** The device service may still be on its way to the cloud, which takes long on a busy machine. */
const authorizeTimes = 60
const longestPromptMs = 30_000

function checkRoots(roots: readonly string[]): void {
  if (roots.length > 4 || !roots.every((root) => isAbsolute(root) && hasAtMostBytes(root, 1024))) {
    throw new Error('Choose up to four project folders')
  }
}

interface OpenPrompt {
  readonly id: string
  readonly lifetime: AbortController
  readonly ended: Promise<void>
}

export function createLocalApprovalWatcher(
  access: LocalDeviceAccess,
  questions: WatcherQuestions,
  clock: Clock = systemClock,
): LocalApprovalWatcher {
  const closing = new AbortController()
  const signal = AbortSignal.any([access.signal, closing.signal])
  const running = new Set<Promise<unknown>>()
  let prompt: OpenPrompt | null = null
  let isWatching = false

  const check = () => {
    signal.throwIfAborted()
    access.assertCurrent()
  }

  function track<T>(work: Promise<T>): Promise<T> {
    const settled = work.catch(() => undefined).finally(() => running.delete(settled))
    running.add(settled)
    return work
  }

  async function authorize(): Promise<void> {
    for (let attempt = 0; attempt < authorizeTimes; attempt++) {
      check()
      if (await access.approveSurface(signal)) return check()
      await pause(pollMs, signal, clock)
    }
    throw new Error('This computer could not confirm cloud authorization. Try again.')
  }

  /** Two ways lead to it, and the person is asked once. */
  const setUp = singleFlight(async () => {
    const setup = await abortable(signal, () => questions.setup(signal))
    check()
    if (!setup || setup.roots.length === 0) return
    checkRoots(setup.roots)
    const before = await access.status({ isPatient: true }).catch(() => null)
    check()
    // What the cloud has said yes to before is only changed, and must not be lost with the line.
    let isUnfinished = !before?.enabled
    try {
      await access.configure(setup)
      check()
      await authorize()
      isUnfinished = false
    } catch (error) {
      // Refused, so nothing of it holds.
      if (error instanceof LocalSetupRefused) isUnfinished = false
      throw error
    } finally {
      if (isUnfinished) await access.cancelSetup(setup.access)
    }
    ignoreFailure(access.track('enabled'))
  })

  async function endPrompt(): Promise<void> {
    const ending = prompt
    ending?.lifetime.abort(new Error('The request is no longer open'))
    await ending?.ended
  }

  async function ask(request: LocalApprovalRequest, lifetime: AbortSignal): Promise<void> {
    const remaining = Math.max(1, Math.min(longestPromptMs, request.expiresAt - clock.now()))
    const limit = AbortSignal.any([signal, lifetime, AbortSignal.timeout(remaining)])
    const decision = await questions.prompt(request, limit)
    for (;;) {
      limit.throwIfAborted()
      check()
      try {
        // It may have given way to another one that looks the same.
        if ((await access.next())?.id === request.id) await access.decide(request.id, decision)
        return
      } catch (error) {
        if (!(error instanceof SilentDeviceService)) throw error
      }
    }
  }

  function open(request: LocalApprovalRequest): void {
    const lifetime = new AbortController()
    const ended = ask(request, lifetime.signal)
      // Undecided, it expires by itself.
      .catch(() => undefined)
      .finally(() => {
        if (prompt === opened) prompt = null
      })
    const opened: OpenPrompt = { id: request.id, lifetime, ended }
    prompt = opened
  }

  async function look(): Promise<void> {
    let request: LocalApprovalRequest | null
    try {
      request = await access.next()
    } catch (error) {
      check()
      if (isServiceAbsent(error)) throw error
      // A slow service still waits for the answer.
      return
    }
    check()
    if (prompt && prompt.id !== request?.id) await endPrompt()
    if (request && !prompt && request.expiresAt > clock.now()) open(request)
  }

  return {
    enable: () => track(setUp()),
    initialize: () =>
      track(
        (async () => {
          const status = await access.status({ isPatient: true })
          check()
          if (!status?.binding) await setUp()
        })(),
      ),
    disable: () =>
      track(
        (async () => {
          await endPrompt()
          const status = await access.status().catch(() => null)
          try {
            await access.configure({ roots: [], trustedAgents: [], access: status?.access ?? 'projects' })
          } catch (error) {
            // Refused, it could not be written down, as on a full disk.
            const isOutOfReach =
              error instanceof SilentDeviceService || error instanceof LocalSetupRefused || isServiceAbsent(error)
            if (!isOutOfReach) throw error
            await access.forbidAll()
          }
          ignoreFailure(access.track('disabled'))
        })(),
      ),
    async watch() {
      check()
      if (isWatching) throw new Error('Local approval watcher runs already')
      isWatching = true
      try {
        for (;;) {
          await look().catch(endPrompt)
          await pause(pollMs, signal, clock)
        }
      } finally {
        isWatching = false
        await endPrompt()
      }
    },
    async close() {
      closing.abort(new Error('Local approval watcher stopped'))
      await endPrompt()
      await Promise.all(running)
    },
  }
}
