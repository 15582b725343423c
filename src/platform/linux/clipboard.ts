import { spawn } from 'node:child_process'
import { type Clipboard, NotAvailable } from '../contract.ts'
import type { LinuxWindow } from './main-window.ts'

/** The text goes through standard input: arguments are visible to everybody on the machine. */
function pipeText(program: string, args: readonly string[], text: string): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    child.once('error', () => resolve(false))
    child.once('exit', (code) => resolve(code === 0))
    // Ended early; its exit code tells.
    child.stdin!.on('error', () => undefined)
    child.stdin!.end(text)
    child.unref()
  })
}

export function createClipboard(currentWindow: () => Pick<LinuxWindow, 'copyText'> | null): Clipboard {
  return {
    async writeText(text) {
      if (
        await currentWindow()
          ?.copyText(text)
          .catch(() => false)
      )
        return
      if (process.env.WAYLAND_DISPLAY && (await pipeText('wl-copy', [], text))) return
      if (process.env.DISPLAY && (await pipeText('xclip', ['-selection', 'clipboard'], text))) return
      throw new NotAvailable('The clipboard cannot be reached')
    },
  }
}
