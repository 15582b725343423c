import type { QuitRequest } from '../quit-tracker.ts'

interface UpdateSteps {
  /** Drains whatever must not be running when the application is replaced. */
  prepare(): Promise<void>
  /** Brings it back when the restart failed. */
  recover(): Promise<void>
}

export interface UpdateCoordinator {
  readonly blocksActions: boolean
  beforeRestart(): Promise<void>
  restartFailed(): Promise<void>
  /** True when the quit belongs to the update; it is held back until everything has drained. */
  handlesQuit(request: QuitRequest): boolean
}

export function createUpdateCoordinator({ prepare, recover }: UpdateSteps): UpdateCoordinator {
  let state: 'idle' | 'preparing' | 'drained' | 'recovering' = 'idle'
  return {
    get blocksActions() {
      return state !== 'idle'
    },
    async beforeRestart() {
      if (state !== 'idle') throw new Error('A desktop update is already in progress')
      state = 'preparing'
      await prepare()
      state = 'drained'
    },
    async restartFailed() {
      if (state === 'idle') return
      state = 'recovering'
      try {
        await recover()
      } finally {
        state = 'idle'
      }
    },
    handlesQuit(request) {
      if (state === 'idle') return false
      if (state !== 'drained') request.cancel()
      return true
    },
  }
}
