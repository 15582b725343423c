import type { TrayIcon } from '#platform/contract.ts'
import type { BackgroundConnection } from '../device/background/connection.ts'
import { type TrayActions, type TrayState, trayViewOf } from './tray-view.ts'

const pollMs = 1_000
const cannotOpen = 'Open Quillmar from Applications to manage this computer'

/** Has the icon follow what agents do with this computer's screen. Gives what ends that. */
export function followComputer(options: {
  readonly name: string
  readonly icon: TrayIcon
  /** Null where agents cannot control it, so that there is nothing to follow. */
  readonly screen: Pick<BackgroundConnection, 'computerStatus' | 'stopComputer'> | null
  /** False when the application could not be started. */
  open(): Promise<boolean>
  stopAll(): void
}): { readonly open: () => void; readonly end: () => void } {
  const { name, icon, screen } = options
  let state: TrayState = { name, computer: null, isUnavailable: false, isStopping: false }
  let isReading = false
  let hasEnded = false

  const actions: TrayActions = {
    async open() {
      const isOpen = await options.open()
      const view = trayViewOf(state, actions)
      if (!hasEnded) icon.show(isOpen ? view : { ...view, tooltip: cannotOpen })
    },
    ...(screen && { stopComputer: () => void stopComputer(screen.stopComputer) }),
    stopAll: options.stopAll,
  }

  function change(next: Partial<TrayState>): void {
    if (hasEnded || Object.entries(next).every(([name, value]) => isSame(state[name as keyof TrayState], value))) return
    state = { ...state, ...next }
    icon.show(trayViewOf(state, actions))
  }

  async function follow(read: () => Promise<TrayState['computer']>): Promise<void> {
    try {
      change({ computer: await read(), isUnavailable: false })
    } catch {
      change({ isUnavailable: true })
    }
  }

  async function stopComputer(stop: BackgroundConnection['stopComputer']): Promise<void> {
    if (state.isStopping || hasEnded) return
    change({ isStopping: true })
    await follow(stop)
    change({ isStopping: false })
  }

  async function readStatus(read: BackgroundConnection['computerStatus']): Promise<void> {
    if (isReading || state.isStopping) return
    isReading = true
    await follow(read)
    isReading = false
  }

  icon.show(trayViewOf(state, actions))
  let timer: NodeJS.Timeout | undefined
  if (screen) {
    const read = () => void readStatus(screen.computerStatus)
    read()
    timer = setInterval(read, pollMs)
  }
  return {
    open: () => actions.open(),
    end() {
      hasEnded = true
      clearInterval(timer)
    },
  }
}

const isSame = (first: unknown, second: unknown) => JSON.stringify(first) === JSON.stringify(second)
