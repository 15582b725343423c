import { join } from 'node:path'
import { findChromium } from '#platform/linux/find-chromium.ts'
import type { Program } from './fresh-start.ts'

const blankPage = 'data:text/html,<title>Bare</title><p>Bare'
const isRoot = process.getuid?.() === 0

/** What every window of this browser costs on this machine, however little it shows. */
export const bareWindow = (folder: string): Program => ({
  path: findChromium(),
  args: [
    `--app=${blankPage}`,
    `--user-data-dir=${join(folder, 'bare')}`,
    '--no-first-run',
    ...(isRoot ? ['--no-sandbox'] : []),
  ],
  isThere: 'true',
})
