import { singleFlight } from '#shared/single-flight.ts'

const tickMs = 5_000
const firstPauseMs = 2_000
const longestPauseMs = 60_000

export interface RecoveryScheduler {
  start(): void
  stop(): void
  /** Tries now, however long the last failure was ago. True when an attempt ran. */
  check(): Promise<boolean>
}

/** Tries again for as long as it is needed, and ever more rarely. */
export function createDeviceRecoveryScheduler(options: {
  needed(): boolean
  recover(): Promise<void>
  readonly now?: () => number
}): RecoveryScheduler {
  const { needed, recover, now = () => performance.now() } = options
  let failures = 0
  let earliest = 0
  let isTrying = false
  let timer: NodeJS.Timeout | undefined

  const attempt = singleFlight(async () => {
    isTrying = true
    await recover().catch(() => undefined)
    isTrying = false
    failures = needed() ? failures + 1 : 0
    earliest = failures > 0 ? now() + Math.min(longestPauseMs, firstPauseMs * 2 ** (failures - 1)) : 0
    return true
  })

  async function run(isForced: boolean): Promise<boolean> {
    // Meanwhile nothing more is needed, which does not mean that it has succeeded.
    if (isTrying) return attempt()
    if (!needed()) {
      failures = 0
      earliest = 0
      return false
    }
    return isForced || now() >= earliest ? attempt() : false
  }

  return {
    start() {
      timer ??= setInterval(() => void run(false), tickMs).unref()
    },
    stop() {
      clearInterval(timer)
      timer = undefined
    },
    check: () => run(true),
  }
}
