import { spawn } from 'node:child_process'
import { once } from 'node:events'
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

const newFolder = () => mkdtemp(join(tmpdir(), 'quillmar-person-'))
const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })

/** A browser as a person has it, with remote debugging turned on. */
export async function startPersonBrowser(folder?: string): Promise<PersonBrowser> {
  const configFolder = folder ?? (await newFolder())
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
      await removeFolder(configFolder)
    },
  }
}

/** The same without the person's hands, which keep all of its tabs awake. */
export async function startUntouchedBrowser(): Promise<Omit<PersonBrowser, 'context'>> {
  const configFolder = await newFolder()
  const profile = `--user-data-dir=${join(configFolder, 'chromium')}`
  const options = ['--headless=new', '--no-sandbox', '--password-store=basic', '--remote-debugging-port=0', profile]
  const browser = spawn(findChromium(), options, { stdio: 'ignore' })
  const ended = once(browser, 'exit')
  return {
    configFolder,
    async close() {
      browser.kill()
      await ended
      await removeFolder(configFolder)
    },
  }
}
