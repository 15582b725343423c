import { dequal } from 'dequal/lite'
import { errorText, isApiStatus } from '#shared/api-error.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { AgentComputer } from '#ui/state/api/agent-computer-records.ts'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import { createLiveConnection, isDenied } from './live-connection.ts'
import {
  type AgentComputerController,
  type ComputerSection,
  type ComputerSnapshot,
  initialSnapshot,
  isControllable,
} from './snapshot.ts'

export interface ControllerOptions {
  readonly api: Pick<WorkspaceApi, 'computer' | 'start' | 'frame' | 'connect'>
  readonly organizationId: string
  readonly agentId: string
  /** What was known the last time. */
  readonly remembered?: Partial<ComputerSnapshot> | undefined
  readonly clock?: Clock
  readonly pictures?: { createUrl(picture: Blob): string; revokeUrl(url: string): void }
}

const pollMs = 2000
const idleMs = 5 * 60_000

const objectUrls = { createUrl: (picture: Blob) => URL.createObjectURL(picture), revokeUrl: URL.revokeObjectURL }

/** Follows the computer of one agent while somebody looks at it, and connects to it on request. */
export function createAgentComputerController(options: ControllerOptions): AgentComputerController {
  const { api, organizationId, agentId, remembered, clock = systemClock, pictures = objectUrls } = options
  const agent = { organizationId, agentId }
  const store = createSnapshotStore<ComputerSnapshot>({
    ...initialSnapshot,
    ...remembered,
    ...{ connection: null, connecting: false, connectionError: null },
  })
  const { getSnapshot } = store
  let isOpen = false
  let isUpdating = false
  let isVisible = true
  let isAgentWorking = false
  let lastActivity = clock.now()
  /** What stopped because nobody was there. */
  let idleResume: 'live' | 'preview' | null = null
  /** Stays until the next start, or until the computer starts after all. */
  let startError: string | null = null
  let running: AbortController | null = null
  let stopPoll: (() => void) | null = null
  let stopIdleTimer: (() => void) | null = null

  function patch(change: Partial<ComputerSnapshot>): void {
    const snapshot = getSnapshot()
    const isNews = Object.entries(change).some(([name, value]) => snapshot[name as keyof ComputerSnapshot] !== value)
    if (isNews) store.set({ ...snapshot, ...change })
  }

  const live = createLiveConnection({
    ...{ clock, getSnapshot, patch },
    ask: (signal) => api.connect({ ...agent, signal }),
    isPossible: () => !pauseWhenIdle() && isUpdating && isVisible && isControllable(getSnapshot().computer),
  })

  function cancelLoad(): void {
    running?.abort()
    running = null
    stopPoll?.()
    stopPoll = null
  }

  function stop(): void {
    isUpdating = false
    idleResume = null
    cancelLoad()
    stopIdleTimer?.()
    live.isWanted = false
    live.drop()
    patch({ paused: true, loading: false, starting: false })
  }

  /** Answers whether it paused. */
  function pauseWhenIdle(): boolean {
    if (!isUpdating || isAgentWorking || clock.now() - lastActivity < idleMs) return false
    const resume = live.isWanted ? 'live' : 'preview'
    stop()
    idleResume = resume
    return true
  }

  function watchIdleness(): void {
    stopIdleTimer?.()
    stopIdleTimer = null
    if (isAgentWorking || isVisible || !live.isWanted || live.url === undefined) return
    stopIdleTimer = clock.after(Math.max(0, lastActivity + idleMs - clock.now()), pauseWhenIdle)
  }

  async function resume(): Promise<void> {
    const isLive = idleResume === 'live'
    await controller.open(undefined, { preview: !isLive })
    if (isLive && isUpdating) await controller.connect()
  }

  function pollLater(): void {
    stopPoll?.()
    stopPoll = isUpdating && isVisible ? clock.after(pollMs, () => void load()) : null
  }

  function showComputer(read: AgentComputer): void {
    const { computer } = getSnapshot()
    if (read.state === 'starting' || read.state === 'ready') startError = null
    patch({
      // The same record stays the same object, so that nothing is drawn anew.
      computer: dequal(computer, read) ? computer : read,
      stale: false,
      ...(read.can_control && { computerControlDenied: false }),
    })
    if (isControllable(read)) return
    live.isWanted = false
    live.drop()
  }

  async function showPicture(signal: AbortSignal): Promise<void> {
    const { section, computer, frame } = getSnapshot()
    const isWanted = () => !live.isWanted && live.url === undefined
    if (computer?.state !== 'ready' || section === 'processes' || !isWanted()) return
    try {
      const picture = await api.frame({ ...agent, signal })
      if (signal.aborted || !isWanted()) return
      patch({ frame: pictures.createUrl(picture) })
      if (frame) pictures.revokeUrl(frame)
    } catch (error) {
      if (isWanted()) throw error
    }
  }

  function failLoad(error: unknown, hasComputer: boolean): void {
    if (!hasComputer && isDenied(error)) {
      live.isWanted = false
      live.drop()
      patch({
        computerControlDenied: true,
        stale: false,
        error: errorText(error, 'Could not load workspace. Try again.'),
      })
    } else if (!hasComputer && getSnapshot().computer && isApiStatus(error, 503))
      patch({ stale: true, error: startError })
    // A live connection goes on whatever happens to a status read.
    else patch({ stale: false, error: startError ?? errorText(error, 'Could not load workspace. Try again.') })
  }

  /** Answers whether it was carried through. */
  async function load(withPicture = true): Promise<boolean> {
    if (pauseWhenIdle()) return false
    cancelLoad()
    if (!isUpdating || !isVisible) return false
    const call = new AbortController()
    running = call
    patch({ loading: getSnapshot().computer === null, starting: false })
    let hasComputer = false
    try {
      const computer = await api.computer({ ...agent, signal: call.signal })
      if (running !== call) return false
      hasComputer = true
      showComputer(computer)
      if (withPicture) await showPicture(call.signal)
      // Only now: an error that comes back with each picture would blink.
      if (running === call) patch({ error: startError })
    } catch (error) {
      if (running === call) failLoad(error, hasComputer)
    }
    if (running !== call) return false
    running = null
    patch({ loading: false })
    pollLater()
    return true
  }

  const controller: AgentComputerController = {
    getSnapshot,
    subscribe: store.subscribe,

    async open(section: ComputerSection = getSnapshot().section, { preview = true } = {}) {
      isOpen = isUpdating = true
      lastActivity = clock.now()
      idleResume = null
      cancelLoad()
      if (section === 'processes') controller.disconnect()
      patch({ section, paused: false, ...(section !== getSnapshot().section && { stale: false }) })
      await load(preview)
    },

    close() {
      isOpen = false
      stop()
      const { frame } = getSnapshot()
      patch({ frame: null })
      if (frame) pictures.revokeUrl(frame)
    },

    pause: stop,

    setVisible(visible) {
      if (visible === isVisible) return
      isVisible = visible
      if (!visible) {
        live.rest()
        // Whoever works beside the window meanwhile still sees that the computer starts, or why it does not.
        if (!getSnapshot().starting) cancelLoad()
        patch({ loading: false })
        watchIdleness()
        return
      }
      lastActivity = clock.now()
      watchIdleness()
      if (idleResume && isAgentWorking) void resume()
      else if (isUpdating && !getSnapshot().starting) {
        void load().then((isDone) => {
          if (isDone && isVisible && isUpdating && live.isWanted) return live.wake()
        })
      }
    },

    setAgentWorking(working) {
      if (working === isAgentWorking) return
      isAgentWorking = working
      lastActivity = clock.now()
      if (!isVisible) watchIdleness()
      else if (working && idleResume && isOpen) void resume()
    },

    activity() {
      if (!isOpen || !isVisible) return
      if (isUpdating) lastActivity = clock.now()
      // Only a computer that runs has a button to go on.
      else if (idleResume && getSnapshot().computer?.state !== 'ready') void resume()
    },

    async connect() {
      if (!isOpen || !(isVisible || isUpdating)) return
      lastActivity = clock.now()
      idleResume = null
      live.isWanted = true
      if (!isVisible) return
      if (!isUpdating) {
        isUpdating = true
        patch({ paused: false })
        await load(false)
      }
      await live.connect(true)
    },

    disconnect() {
      live.isWanted = false
      live.drop()
    },

    async start() {
      const { starting, computer } = getSnapshot()
      if (starting || !computer?.can_start) return
      lastActivity = clock.now()
      idleResume = null
      isUpdating = true
      startError = null
      cancelLoad()
      const call = new AbortController()
      running = call
      patch({ starting: true, paused: false, error: null })
      try {
        const started = await api.start({ ...agent, signal: call.signal })
        if (running !== call) return
        patch({ computer: started, starting: false })
        await load()
      } catch (error) {
        if (running !== call) return
        running = null
        startError = errorText(error, 'Computer could not start. Try again.')
        patch({ starting: false, error: startError, ...(isDenied(error) && { computerControlDenied: true }) })
        pollLater()
      }
    },
  }
  return controller
}
