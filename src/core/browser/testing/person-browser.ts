import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type BrowserContext } from 'playwright-core'
import { findChromium } from '#platform/linux/find-chromium.ts'

export interface PersonBrowser {
  /** The person's own hands. */
  readonly context: BrowserContext
  /** Where the folders of browsers are, as `XDG_CONFIG_HOME` names it. */
  readonly configFolder: string
  close(): Promise<void>
}

/** A browser as a person has it, with remote debugging turned on. */
export async function startPersonBrowser(folder?: string): Promise<PersonBrowser> {
  const configFolder = folder ?? (await mkdtemp(join(tmpdir(), 'quillmar-person-')))
  const context = await chromium.launchPersistentContext(join(configFolder, 'chromium'), {
    executablePath: findChromium(),
    args: ['--remote-debugging-port=0'],
    chromiumSandbox: false,
  })
  return {
    context,
    configFolder,
    async close() {
      await context.close()
      await rm(configFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
    },
  }
}
