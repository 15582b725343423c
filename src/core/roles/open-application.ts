import { spawn } from 'node:child_process'
import type { App } from '#platform/contract.ts'

/** A start that fails does so at once. */
const failureLimitMs = 3_000

/** Starts the application with its window. False when it ended again with a failure, as without a display. */
export function openApplication(app: App, origin: string): Promise<boolean> {
  const store = app.switchValue('password-store')
  const args = [
    ...(app.isPackaged ? [] : [process.argv[1]!]),
    `--device-app-data=${app.folder('applicationData')}`,
    ...(store === undefined ? [] : [`--password-store=${store}`]),
  ]
  const child = spawn(app.launcher, args, {
    detached: true,
    stdio: 'ignore',
    env: { ...process.env, QUILLMAR_DESKTOP_ORIGIN: origin },
  })
  child.unref()
  return new Promise((resolve) => {
    child.once('error', () => resolve(false))
    child.once('exit', (code) => resolve(code === 0))
    setTimeout(() => resolve(true), failureLimitMs).unref()
  })
}
