import { pause } from '#shared/clock.ts'
import { connectX11 } from '../x11.ts'

const transientFor = 'WM_TRANSIENT_FOR'
const patience = 3000

/**
 * Ties the newest window of one process to the window of another: it then stays above that, follows it to another
 * workspace and out of sight, and has no place of its own among the open windows. Only X11 lets a program do this.
 */
export async function stayAbove(processId: number, ownerProcessId: number, signal: AbortSignal): Promise<void> {
  const display = await connectX11()
  try {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(patience)])
    for (;;) {
      const windows = await display.read(display.root, '_NET_CLIENT_LIST')
      const processes = await Promise.all(windows.map((window) => display.read(window, '_NET_WM_PID')))
      const owner = windows.find((_, place) => processes[place]![0] === ownerProcessId)
      const own = windows.findLast((_, place) => processes[place]![0] === processId)
      if (owner !== undefined && own !== undefined && (await display.read(own, transientFor)).length === 0) {
        return await display.write(own, transientFor, 'WINDOW', [owner])
      }
      // The window manager learns of it a moment later than we do.
      await pause(50, limit)
    }
  } finally {
    display.close()
  }
}
