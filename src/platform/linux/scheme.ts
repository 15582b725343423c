import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Makes an entry of the application menu the person's handler for addresses of the scheme. */
export async function registerScheme(scheme: string, menuEntry: string): Promise<void> {
  await run('xdg-mime', ['default', `${menuEntry}.desktop`, `x-scheme-handler/${scheme}`], { timeout: 10_000 })
}
