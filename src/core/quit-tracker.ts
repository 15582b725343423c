export interface QuitRequest {
  cancel(): void
}

export interface QuitTracker {
  /** The quit waits for this work, whatever comes of it. Settles with everything tracked so far. */
  track(work: Promise<unknown>): Promise<void>
  readonly isQuitting: boolean
  beforeQuit(
    request: QuitRequest,
    work: () => Promise<unknown>,
    quit: () => void,
    confirm?: () => boolean | Promise<boolean>,
  ): void
}

/** Holds the quit back until every closing step, wherever it was begun, has settled. */
export function createQuitTracker(): QuitTracker {
  let tracked: Promise<void> = Promise.resolve()
  let isQuitting = false
  let isFinished = false

  function track(work: Promise<unknown>): Promise<void> {
    tracked = Promise.allSettled([tracked, work]).then(() => undefined)
    return tracked
  }

  async function settled(): Promise<void> {
    let seen
    do {
      seen = tracked
      await seen
    } while (seen !== tracked)
  }

  async function finish(
    work: () => Promise<unknown>,
    quit: () => void,
    confirm?: () => boolean | Promise<boolean>,
  ): Promise<void> {
    try {
      if (confirm && !(await confirm())) {
        isQuitting = false
        return
      }
      void track(work())
      await settled()
      isFinished = true
      quit()
    } catch {
      isQuitting = false
      isFinished = false
    }
  }

  return {
    track,
    get isQuitting() {
      return isQuitting
    },
    beforeQuit(request, work, quit, confirm) {
      if (isFinished) return
      request.cancel()
      if (isQuitting) return
      isQuitting = true
      void finish(work, quit, confirm)
    },
  }
}
