import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openPageFolder } from '../../page-folder.ts'
import type { WebViews } from '../../web-view-contract.ts'
import { createApp } from '../app.ts'
import { createWebViews } from '../embedded-view/web-views.ts'
import type { LinuxWindow } from '../main-window.ts'
import { createWindows } from '../windows.ts'

export interface HeadlessWindow {
  readonly window: LinuxWindow
  /** Shown in that window. */
  readonly webViews: WebViews
  close(): Promise<void>
}

/** A window of ours that nobody sees, with an almost empty page. `keys` there collects what is typed into it. */
export async function openHeadlessWindow(webPageSwitches: readonly string[] = []): Promise<HeadlessWindow> {
  const folder = mkdtempSync(join(tmpdir(), 'quillmar-headless-'))
  const pageFolder = join(folder, 'ui')
  mkdirSync(pageFolder)
  writeFileSync(
    join(pageFolder, 'index.html'),
    '<!doctype html><title>Window</title><body><script src="/main.js"></script>',
  )
  writeFileSync(
    join(pageFolder, 'main.js'),
    'globalThis.keys = ""; addEventListener("keydown", ({ key }) => (keys += key), { capture: true })',
  )
  const app = createApp(
    { version: '1', isPackaged: false, resourcesFolder: '/', launcher: '/', arguments: ['--headless'] },
    async () => undefined,
  )
  app.setFolder('userData', join(folder, 'data'))
  const windows = createWindows(app, [])
  const window = await windows.create({
    title: 'Test',
    choosePlace: () => ({ width: 1000, height: 700 }),
    minimumWidth: 760,
    minimumHeight: 620,
    backgroundColor: '#fafafa',
    pageOrigin: 'https://test.invalid',
    pageFolder: openPageFolder(pageFolder),
    permissions: [],
    allowLoopback: true,
    script: { install: () => undefined, start: null },
  })
  await window.page.load()
  const webViews = createWebViews({
    folder: () => join(folder, 'web'),
    secretStore: () => 'basic',
    extraSwitches: webPageSwitches,
    stage: () => windows.current()?.stage ?? null,
  })
  return {
    window,
    webViews,
    async close() {
      await Promise.all([webViews.release(), windows.closeAll()])
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
