import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium, type Page } from 'playwright-core'
import { connectDevTools, type DevToolsSession } from '#platform/devtools/connection.ts'
import { webSocketLink } from '#platform/devtools/websocket.ts'
import { coreSwitches } from '../core-switches.ts'
import { inTime } from './in-time.ts'

export interface Program {
  readonly path: string
  readonly args: readonly string[]
  readonly env?: NodeJS.ProcessEnv
  /** An expression that holds in its page; a blank one may come before. */
  readonly isThere: string
}

const core = resolve(process.env.QUILLMAR_BUILD_DIR || 'dist', 'core', 'core.mjs')

export const application = (dataFolder: string, origin: string): Program => ({
  path: process.execPath,
  args: [...coreSwitches, core, `--device-app-data=${dataFolder}`],
  env: { QUILLMAR_DESKTOP_ORIGIN: origin },
  isThere: "'quillmar' in globalThis",
})

async function whileRunning<Result>(
  { path, args, env }: Program,
  use: (address: string, child: ChildProcess) => Promise<Result>,
): Promise<Result> {
  const child = spawn(path, [...args, '--headless', '--remote-debugging-port=0'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: { ...process.env, ...env },
  })
  const ended = once(child, 'exit')
  try {
    const listening = new Promise<string>((found, fail) => {
      createInterface({ input: child.stderr }).on('line', (line) => {
        const [, match] = /DevTools listening on (ws:\S+)/.exec(line) ?? []
        if (match) found(match)
      })
      child.once('exit', () => fail(new Error(`${path} ended before its window was there`)))
    })
    const address = await inTime(`the window of ${path}`, () => listening)
    return await use(address, child)
  } finally {
    child.kill('SIGINT')
    await inTime(`the end of ${path}`, () => ended).catch((error: unknown) => {
      child.kill('SIGKILL')
      throw error
    })
  }
}

/** Starts a program with a window. Its page is looked at only once it stands: the look must not be part of the start. */
export const afterStart = <Result>(
  program: Program,
  settleMs: number,
  look: (page: Page, pid: number) => Promise<Result>,
): Promise<Result> =>
  whileRunning(program, async (address, child) => {
    await new Promise((done) => setTimeout(done, settleMs))
    const browser = await chromium.connectOverCDP(address)
    const page = browser.contexts()[0]!.pages()[0]!
    await page.waitForFunction(program.isThere)
    const result = await inTime('what the page tells about its start', () => look(page, child.pid!))
    await browser.close()
    return result
  })

const field = 'fieldset[aria-label="Message composer"] :is(textarea:enabled, [contenteditable="true"])'

/** Runs in the page: gives the message box the focus as soon as it is there. */
const focusField = `new Promise((done) => {
  const check = () => {
    const field = document.querySelector('${field}')
    if (!field) return
    observer.disconnect()
    field.focus()
    done(true)
  }
  const observer = new MutationObserver(check)
  observer.observe(document, { childList: true, subtree: true, attributes: true })
  check()
})`

/** Runs in the page: settles with the time of the frame that shows the letter. */
const letterShown = `new Promise((done) => {
  const check = () => {
    const field = document.querySelector('${field}')
    if (!(field?.value ?? field?.textContent ?? '').includes('q')) return requestAnimationFrame(check)
    requestAnimationFrame(() => setTimeout(() => done(performance.timeOrigin + performance.now())))
  }
  check()
})`

/** The page is loaded anew meanwhile, and takes what waits in it along. */
async function evaluate(session: DevToolsSession, expression: string, signal: AbortSignal): Promise<unknown> {
  for (;;) {
    signal.throwIfAborted()
    const answer = await session
      .send<{ result: { value?: unknown } }>('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      })
      .catch(() => null)
    if (answer?.result.value !== undefined) return answer.result.value
    await new Promise((done) => setTimeout(done, 5))
  }
}

/** Time from the start of the program until a letter that was typed at once stands in the message box. */
export async function typeFirstLetter(program: Program): Promise<number> {
  const start = Date.now()
  return whileRunning(program, async (address) => {
    const connection = connectDevTools(await webSocketLink(address))
    const { browser } = connection
    const page = await inTime('a page in the window', async (signal) => {
      for (;;) {
        signal.throwIfAborted()
        const { targetInfos } = await browser.send<{ targetInfos: { targetId: string; type: string }[] }>(
          'Target.getTargets',
        )
        const found = targetInfos.find(({ type }) => type === 'page')
        if (found) return found
      }
    })
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId: page.targetId,
      flatten: true,
    })
    const session = connection.session(sessionId)
    await inTime('the message box', (signal) => evaluate(session, focusField, signal))
    const shown = inTime('the typed letter in the message box', (signal) => evaluate(session, letterShown, signal))
    const press = async (key: string, code: string, more: object) => {
      await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code, ...more })
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key, code })
    }
    const [at] = await Promise.all([shown, press('q', 'KeyQ', { text: 'q' })])
    // The next start must not find it in the draft.
    await press('Backspace', 'Backspace', { windowsVirtualKeyCode: 8 })
    connection.close()
    return Number(at) - start
  })
}
