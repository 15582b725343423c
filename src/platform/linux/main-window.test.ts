import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { PageCall } from '../contract.ts'
import { openPageFolder } from '../page-folder.ts'
import { createApp } from './app.ts'
import type { LinuxWindow } from './main-window.ts'
import { createWindows, type LinuxWindows } from './windows.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmar-window-'))
const pageFolder = join(folder, 'ui')
const calls: PageCall[] = []
let windows: LinuxWindows
let window: LinuxWindow
let answer: (call: PageCall) => Promise<unknown>

beforeAll(async () => {
  mkdirSync(pageFolder)
  writeFileSync(
    join(pageFolder, 'index.html'),
    `<!doctype html><title>Test</title><script src="/main.js"></script>
     <a id="away" href="https://example.com/a">a</a> <a id="new" target="_blank" href="https://example.com/b">b</a>
     <a id="mail" href="mailto:a@example.com">c</a> <a id="footnote" href="#note-1">1</a>`,
  )
  writeFileSync(join(pageFolder, 'main.js'), `desktop.call('started', [location.pathname])`)
  const app = createApp(
    { version: '1', isPackaged: false, resourcesFolder: '/', launcher: '/', arguments: ['--headless'] },
    async () => undefined,
  )
  app.setFolder('userData', join(folder, 'data'))
  // As a killed browser leaves it, when the machine has another name by now.
  mkdirSync(join(folder, 'data', 'page'), { recursive: true })
  symlinkSync('another-machine-1', join(folder, 'data', 'page', 'SingletonLock'))
  windows = createWindows(app, [])
  window = await windows.create({
    title: 'Test',
    choosePlace: () => ({ width: 1000, height: 700 }),
    minimumWidth: 760,
    minimumHeight: 620,
    backgroundColor: '#fafafa',
    pageOrigin: 'https://test.invalid',
    pageFolder: openPageFolder(pageFolder),
    permissions: ['microphone'],
    allowLoopback: true,
    script: {
      install: (transport, start) => Object.assign(globalThis, { desktop: { ...transport, start } }),
      start: { text: "</script> ' \u2028" },
    },
  })
  window.page.handleCalls((call) => {
    calls.push(call)
    return answer(call)
  })
  answer = async () => undefined
  await window.page.load()
}, 30_000)
afterAll(async () => {
  await windows.closeAll()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function inPage(expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await window.session.send<{
    result: { value: unknown }
    exceptionDetails?: { exception: { description: string } }
  }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true })
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
  return result.value
}

test("the page's first script calls the core; answers and failures come back as they were", async () => {
  expect(calls[0]).toMatchObject({
    operation: 'started',
    arguments: ['/index.html'],
    caller: { pageId: window.page.id, isMainFrame: true, frameAddress: window.page.address },
  })
  answer = async ({ operation, arguments: [value] }) => {
    if (operation === 'fail') throw Object.assign(new Error('Not allowed'), { kind: 'refused' })
    return value
  }
  const result = await inPage(`(async () => [
    desktop.start.text,
    await desktop.call('echo', []),
    await desktop.call('echo', [{ half: '\\ud800', __proto__: null, list: [1, null, 'ü'] }]),
    await desktop.call('fail', []).catch((error) => [error instanceof Error, error.message, error.kind]),
  ])()`)
  expect(result).toEqual([
    "</script> ' \u2028",
    null,
    { half: '\ud800', list: [1, null, 'ü'] },
    [true, 'Not allowed', 'refused'],
  ])
})

test('byte arrays and long texts arrive whole, wherever they stand in the message', async () => {
  const hash = (data: string | Uint8Array) => createHash('sha256').update(data).digest('hex')
  const sent: unknown[] = []
  answer = async ({ arguments: [{ files, text }] }: { arguments: any }) => {
    sent.push(
      files.map((file: { bytes: Uint8Array }) => [file.bytes.constructor.name, hash(file.bytes)]),
      hash(text),
    )
    return { nested: [{ bytes: files[1].bytes }, files[0].bytes], text }
  }
  const received = await inPage(`(async () => {
    const hash = async (data) => new Uint8Array(await crypto.subtle.digest('SHA-256', data)).toHex()
    const fill = (length) => Uint8Array.from({ length }, (_, index) => (index * 31) >> 3)
    const [small, large] = [fill(3), fill(1_700_001)]
    const text = 'ü🔑'.repeat(200_000)
    const answer = await desktop.call('exchange', [{ files: [{ bytes: large }, { bytes: small }], text }])
    const bytes = [answer.nested[1], answer.nested[0].bytes]
    return [await Promise.all(bytes.map(hash)), await hash(new TextEncoder().encode(answer.text)), await hash(large)]
  })()`)
  const [files, text] = sent as [string[][], string]
  expect(received).toEqual([files.map(([, digest]) => digest), text, files[0]![1]])
  expect(files.map(([type]) => type)).toEqual(['Uint8Array', 'Uint8Array'])
})

test('events keep their order, also around one that is too large for a single message', async () => {
  await inPage(`void desktop.on('count', (event) => (globalThis.counted ??= []).push(event.index))`)
  for (let index = 0; index < 2000; index++) {
    window.page.send('count', { index, ...(index % 900 === 5 && { bytes: new Uint8Array(500_000) }) })
  }
  await vi.waitFor(async () => expect(await inPage('counted.length')).toBe(2000), 10_000)
  expect(await inPage('counted.every((value, index) => value === index)')).toBe(true)
})

test('frames and other worlds of the page have no way to the core that would pass for the page', async () => {
  const found = await inPage(`['', 'srcdoc', 'src'].map((kind) => {
    const frame = document.createElement('iframe')
    if (kind) frame[kind] = kind === 'src' ? '/index.html' : '<p>text'
    document.body.append(frame)
    const names = Object.getOwnPropertyNames(frame.contentWindow ?? {})
    return names.filter((name) => name.startsWith('desktop'))
  })`)
  expect(found).toEqual([[], [], []])
  expect(await inPage(`Object.getOwnPropertyNames(window).includes('desktopRuntimeCall')`)).toBe(false)

  answer = async () => null
  const { executionContextId } = await window.session.send<{ executionContextId: number }>('Page.createIsolatedWorld', {
    frameId: window.page.id,
    worldName: 'foreign',
  })
  const message = JSON.stringify({ id: 1, text: JSON.stringify([{ operation: 'foreign', args: [] }]) })
  await window.session.send('Runtime.evaluate', {
    contextId: executionContextId,
    expression: `desktopRuntimeCall(${JSON.stringify(message)})`,
  })
  await vi.waitFor(() => expect(calls.at(-1)).toMatchObject({ operation: 'foreign', caller: { isMainFrame: false } }))
})

test('the page stays: other addresses are refused and reported, and its own only load it anew', async () => {
  const reports: string[] = []
  const ends = [
    window.page.onNavigateAway((address) => reports.push(`away ${address}`)),
    window.page.onOpenWindow((address) => reports.push(`window ${address}`)),
  ]
  for (const attempt of [
    `document.querySelector('#away').click()`,
    `document.querySelector('#new').click()`,
    `document.querySelector('#mail').click()`,
    `window.open('https://example.com/c')`,
    `void (location.href = 'file:///etc/passwd')`,
    `history.back()`,
  ]) {
    await inPage(`${attempt}, null`)
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  expect(reports).toEqual([
    'away https://example.com/a',
    'window https://example.com/b',
    'away mailto:a@example.com',
    'window https://example.com/c',
  ])
  expect(await inPage('location.href')).toBe(window.page.address)

  const late = Promise.withResolvers<string>()
  answer = ({ operation }) => (operation === 'late' ? late.promise : Promise.resolve('new'))
  await inPage(`void desktop.call('late', [])`)
  const old = calls.at(-1)!
  const loaded = new Promise<void>((resolve) => ends.push(window.page.onLoaded(resolve)))
  await inPage('location.reload()')
  await loaded
  expect([old.caller.isCurrent(), calls.at(-1)!.operation]).toEqual([false, 'started'])
  late.resolve('old')
  // The new document counts its calls from the start again, as the old one did.
  expect(await inPage(`desktop.call('next', [])`)).toBe('new')
  for (const end of ends) end()
})

test('links have a menu, unless they stay within the page', async () => {
  const asked: string[] = []
  const end = window.page.onLinkMenu(({ address }) => asked.push(address))
  for (const id of ['footnote', 'away']) {
    await inPage(
      `document.querySelector('#${id}').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))`,
    )
  }
  await vi.waitFor(() => expect(asked).toEqual(['https://example.com/a']))
  end()
})

test('a field has a menu for its text, and does not notice that it lost the focus to it', async () => {
  await inPage(`
    document.body.insertAdjacentHTML('beforeend', '<input id="field" value="one two" style="position: fixed; inset: 0 auto auto 0">')
    field.focus()
    field.setSelectionRange(0, 4)
    field.onblur = () => field.remove()
    null`)
  // Once nothing is selected, there is nothing to cut, and the first item pastes.
  for (const left of ['two', 'one two']) {
    await inPage(`field.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: 9, clientY: 9 })), null`)
    await vi.waitFor(async () => expect(await inPage('document.activeElement === field')).toBe(false))
    for (const type of ['keyDown', 'keyUp']) {
      const text = type === 'keyDown' ? '\r' : undefined
      await window.session.send('Input.dispatchKeyEvent', { type, key: 'Enter', text, windowsVirtualKeyCode: 13 })
    }
    await vi.waitFor(async () => expect(await inPage('field.value')).toBe(left))
  }
  await inPage('field.onblur = null, field.remove()')
})

test('of the keys that a browser takes, only those for zoom and for text reach it', async () => {
  const isLeftToBrowser = (key: string, more = {}) =>
    inPage(
      `dispatchEvent(new KeyboardEvent('keydown', ${JSON.stringify({ key, ctrlKey: true, cancelable: true, ...more })}))`,
    )
  for (const key of ['+', '-', '0', 'c']) expect(await isLeftToBrowser(key)).toBe(true)
  expect(await isLeftToBrowser('+', { shiftKey: true })).toBe(true)
  for (const key of ['r', 'p', 'n', '1']) expect(await isLeftToBrowser(key)).toBe(false)
  // Copying and reloading on a Russian keyboard, the usual size on a French one, and a larger one on a Thai one.
  expect(await isLeftToBrowser('с', { keyCode: 67 })).toBe(true)
  expect(await isLeftToBrowser('к', { keyCode: 82 })).toBe(false)
  expect(await isLeftToBrowser('à', { keyCode: 48 })).toBe(true)
  expect(await isLeftToBrowser('ช', { keyCode: 187 })).toBe(true)
})

test("a crash of the page's process is told, and the page comes back", async () => {
  let gone = 0
  const end = window.page.onGone(() => gone++)
  const loaded = new Promise<void>((resolve) => window.page.onLoaded(resolve))
  await window.session.send('Page.crash').catch(() => undefined)
  await loaded
  end()
  expect([gone, await inPage(`desktop.call('next', [])`)]).toEqual([1, 'new'])
})

test('a core that is killed leaves no process behind, and the next start works at once', async () => {
  const data = join(folder, 'killed')
  const processes = () =>
    readdirSync('/proc').filter((id) => {
      try {
        return /^\d+$/.test(id) && readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(`--user-data-dir=${data}`)
      } catch {
        return false
      }
    })
  for (let round = 0; round < 2; round++) {
    const core = spawn(
      process.execPath,
      [join(import.meta.dirname, 'testing/small-core.ts'), data, pageFolder, '--headless'],
      { stdio: ['ignore', 'pipe', 'inherit'] },
    )
    expect(String(await once(core.stdout, 'data'))).toBe('shown\n')
    expect(processes().length).toBeGreaterThan(0)
    core.kill('SIGKILL')
    if (round === 1) await vi.waitFor(() => expect(processes()).toEqual([]), 5000)
  }
}, 30_000)
