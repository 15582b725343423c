import { spawn } from 'node:child_process'
import { NotAvailable, type Opener } from '../contract.ts'

/** When it starts the browser itself, it runs as long as that does. */
const askedAfterMs = 2500

export const opener: Opener = {
  openAddress(address) {
    return new Promise((resolve, reject) => {
      // In a session of its own: the browser that it may start outlives us.
      const child = spawn('xdg-open', [address], { detached: true, stdio: 'ignore' })
      child.unref()
      const timer = setTimeout(resolve, askedAfterMs)
      child.once('error', () => {
        clearTimeout(timer)
        reject(new NotAvailable('No browser can be opened here: install the package "xdg-utils".'))
      })
      child.once('exit', (code) => {
        clearTimeout(timer)
        if (code === 0) resolve()
        else reject(new Error('The default browser could not be opened.'))
      })
    })
  },
}
