import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { createLocalQuestions } from '#core/device/access/questions.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { createApp } from '#platform/linux/app.ts'
import { createQuestions, type LinuxQuestions } from '#platform/linux/questions/questions.ts'
import { readTypefaces } from '#platform/linux/questions/typefaces.ts'
import { createWindows, type LinuxWindows } from '#platform/linux/windows.ts'
import { connectX11 } from '#platform/linux/x11.ts'
import { openPageFolder } from '#platform/page-folder.ts'
import { pause } from '#shared/clock.ts'
import { type Desktop, openDesktop } from './support/desktop.ts'

let desktop: Desktop
let folder: string
let windows: LinuxWindows
let questions: LinuxQuestions

beforeAll(async () => {
  desktop = await openDesktop()
  for (const [name, value] of Object.entries(desktop.env)) vi.stubEnv(name, value)
  folder = await mkdtemp(join(tmpdir(), 'quillmar-questions-'))
  await writeFile(join(folder, 'index.html'), '<!doctype html><title>Below</title><script src="/presses.js"></script>')
  await writeFile(join(folder, 'presses.js'), "addEventListener('mousedown', () => (document.title += ' was pressed'))")
  const app = createApp(
    { version: '1', isPackaged: false, resourcesFolder: '/', launcher: '/', arguments: [] },
    async () => undefined,
  )
  app.setFolder('userData', join(folder, 'data'))
  windows = createWindows(app, [])
  const window = await windows.create({
    title: 'Below',
    choosePlace: () => ({ width: 1000, height: 800 }),
    minimumWidth: 760,
    minimumHeight: 620,
    backgroundColor: '#fafafa',
    pageOrigin: 'https://test.invalid',
    pageFolder: openPageFolder(folder),
    permissions: [],
    allowLoopback: false,
    script: { install: () => undefined, start: null },
  })
  await window.page.load()
  questions = createQuestions({
    owner: windows.current,
    applicationName: () => 'Below',
    profileFolder: () => join(folder, 'questions'),
    isHeadless: () => false,
    extraSwitches: [],
  })
})
afterAll(async () => {
  await Promise.all([questions.closeAll(), windows.closeAll()])
  await desktop.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const find = (title: string) =>
  vi.waitFor(() => desktop.act('search', '--onlyvisible', '--name', title), { timeout: 30_000, interval: 100 })

/** A window closes a moment after its answer. */
const isGone = (title: string) =>
  vi.waitFor(() => expect(desktop.act('search', '--onlyvisible', '--name', title)).rejects.toThrow(), 10_000)

/** Early keys and clicks count for nothing, so a person tries again. */
async function insist<T>(answer: Promise<T>, act: () => Promise<unknown>): Promise<T> {
  let isAnswered = false
  const settled = answer.finally(() => (isAnswered = true))
  for (let attempt = 0; attempt < 20 && !isAnswered; attempt++) {
    await act()
    await Promise.race([settled, pause(900)])
  }
  return settled
}

const press = (...keys: readonly string[]) => desktop.act('key', ...keys)

/** Measured from the left and from the bottom, where the buttons are. */
async function click(window: string, x: number, above: number, ...button: readonly string[]) {
  const height = /HEIGHT=(\d+)/.exec(await desktop.act('getwindowgeometry', '--shell', window))![1]
  await desktop.act('mousemove', '--window', window, String(x), String(Number(height) - above), 'click', ...button)
}

function createLocal(status: Partial<LocalDeviceStatus> | null, folders: (readonly string[])[] = []) {
  const trustworthy = {
    principalId: 'usr_1',
    agentId: 'agt_1',
    grantId: 'device_grant_1',
    revision: 1,
    agentName: 'Juniper',
    principalName: 'Ada',
  }
  const previews: unknown[] = []
  const local = createLocalQuestions({
    questions,
    homeFolder: '/home/ada',
    dialogs: { chooseFolders: async () => folders.shift() ?? null },
    access: {
      status: async () => status as LocalDeviceStatus,
      trustChoices: async () => [trustworthy],
      async previewConfiguration(confirmation) {
        previews.push(confirmation)
        if (previews.length === 1) throw new Error('Too many remembered permissions')
      },
    },
  })
  return { local, trustworthy }
}

const request = (command: string) => ({
  id: 'request',
  expiresAt: Date.now() + 30_000,
  principalId: 'usr_1',
  principalName: 'Ada',
  agentId: 'agt_1',
  agentName: 'Juniper',
  root: '/home/ada/work',
  request: JSON.stringify({ command: ['sh', '-c', command] }, null, 2),
})

test('a command runs only when the person says so, in a window that stays above the main one', async () => {
  const { local } = createLocal(null)
  const title = 'Local command request'
  const ask = (signal = new AbortController().signal) => local.prompt(request('npm test'), signal)

  const once = ask()
  const display = await connectX11()
  onTestFinished(display.close)
  const [window, below] = [Number(await find(title)), Number(await find('Below'))]
  await vi.waitFor(async () => expect(await display.read(window, 'WM_TRANSIENT_FOR')).toEqual([below]), 5000)
  expect(await insist(once, () => click(String(window), 195, 36, '1'))).toBe('once')
  await isGone(title)

  const remembered = ask()
  const next = await find(title)
  const clickTwice = () => click(next, 400, 36, '--repeat', '2', '--delay', '200', '1')
  expect(await insist(remembered, clickTwice)).toBe('remember')
  await isGone(title)
  expect(await desktop.act('getwindowname', String(below))).toBe('Below')

  for (const key of ['Return', 'Escape']) {
    const denied = ask()
    await find(title)
    expect(await insist(denied, () => press(key))).toBe('deny')
    await isGone(title)
  }

  const closed = ask()
  await desktop.act('windowfocus', '--sync', await find(title), 'key', 'alt+F4')
  expect(await closed).toBe('deny')
  await isGone(title)

  const expiry = new AbortController()
  const expired = ask(expiry.signal)
  await find(title)
  expiry.abort()
  expect(await expired).toBe('deny')
  await isGone(title)
})

test('what is asked has the typefaces of the built page', async () => {
  const page = resolve(import.meta.dirname, '..', process.env.QUILLMAR_BUILD_DIR || 'dist', 'ui')
  const typefaces = await readTypefaces(openPageFolder(page))
  for (const name of ['Geist Variable', 'Geist Mono Variable']) {
    // It begins as each such file does.
    expect(typefaces).toMatch(new RegExp(`font-family:${name};[^}]*url\\(data:font/woff2;base64,d09GMg`))
  }
})

test('a long command can be allowed only after its end was seen', async () => {
  const { local } = createLocal(null)
  const answer = local.prompt(request(`echo hi${'\u00a0'.repeat(1900)}; echo owned`), new AbortController().signal)
  const window = await find('Local command request')
  const allowOnce = () => click(window, 195, 36, '1')
  for (let attempt = 0; attempt < 4; attempt++) {
    await allowOnce()
    expect(await Promise.race([answer, pause(900)])).toBeUndefined()
  }
  const decision = await insist(answer, async () => {
    await click(window, 230, 200, '--repeat', '100', '--delay', '5', '5')
    await allowOnce()
  })
  expect(decision).toBe('once')
})

test('who chose nothing yet is asked how far agents may reach, then for the projects', async () => {
  const projects = ['/home/ada/work', '/home/ada/play']
  const { local, trustworthy } = createLocal(null, [['/a', '/b', '/c', '/d', '/e'], projects])
  const { signal } = new AbortController()
  const setup = local.setup(signal)
  await find('Agent access')
  await insist(isGone('Agent access'), () => press('Return'))
  await find('Local project access')
  // Five are refused. The first confirmation cannot be saved, and a change makes the second one possible.
  await pause(2000)
  for (const key of [
    'space',
    'space',
    'Tab',
    'space',
    'Tab',
    'Tab',
    'space',
    'shift+Tab',
    'shift+Tab',
    'space',
    'space',
    'Tab',
    'Tab',
    'space',
  ]) {
    await press(key)
    await pause(600)
  }
  expect(await setup).toEqual({ roots: projects, trustedAgents: [trustworthy], access: 'projects' })

  const whole = local.setup(signal)
  const again = await find('Agent access')
  expect(await insist(whole, () => click(again, 295, 36, '1'))).toEqual({
    roots: ['/home/ada'],
    trustedAgents: [],
    access: 'machine',
  })

  const change = createLocal({ enabled: true, access: 'projects', roots: projects }).local.setup(signal)
  await find('Local project access')
  expect(await insist(change, () => press('Escape'))).toBeNull()
})
