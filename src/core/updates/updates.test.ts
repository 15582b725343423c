import { get } from 'node:http'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateStatus } from '#bridge/records.ts'
import type { UpdateFramework } from '#platform/contract.ts'
import { createHttpClient } from '../service/http-client.ts'
import { startHttpServer } from '../testing/http-server.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { createUpdateCoordinator } from './coordinator.ts'
import { createUpdateDownloadBridge } from './download-bridge.ts'
import { checkUpdateFeed, isNewerVersion } from './feed.ts'
import { createUpdateLog } from './log.ts'
import { createAppUpdater } from './updater.ts'

const { fetch: httpFetch } = createHttpClient()
const archive = Buffer.alloc(300_000, 7)
const archivePath = (version: string) => `/desktop/v${version}/darwin-arm64/Quillmar-macos-arm64.zip`
const feedOf = (version: string, url: string) => ({
  currentRelease: version,
  releases: [{ version, updateTo: { version, url, name: version } }],
})

test.each([
  ['1.10.0', '1.9.9', true],
  ['1.9.9', '1.10.0', false],
  ['2.0.0', '2.0.0', false],
  ['2.0.0', '1.99.99', true],
])('%s is newer than %s: %s', (version, than, expected) => {
  expect(isNewerVersion(version, than)).toBe(expected)
})

test('only our own archive passes the feed check', () => {
  const host = 'https://download.example'
  const good = host + archivePath('1.2.3')
  const check = (feed: unknown) => checkUpdateFeed(feed, 'darwin-arm64', host)
  expect(check(feedOf('1.2.3', good))).toEqual({ version: '1.2.3', url: good })
  expect(() => check([])).toThrow('Invalid desktop update feed')
  expect(() => check(feedOf('1.02.3', good))).toThrow('Invalid desktop release version')
  expect(() => check({ ...feedOf('1.2.3', good), currentRelease: '1.2.4' })).toThrow('Missing current desktop release')
  for (const url of [
    `${good}?a`,
    `${good}#a`,
    good.replace('//', '//a:b@'),
    good.replace('download', 'other'),
    good + 'x',
  ]) {
    expect(() => check(feedOf('1.2.3', url)), url).toThrow('Unexpected desktop update destination')
  }
})

/** Acts as the system's framework does: reads the feed it was given, then fetches the archive. */
function createFramework() {
  const listeners = { error: [] as (() => void)[], downloaded: [] as ((release: { releaseName: string }) => void)[] }
  const ignored = () => () => undefined
  const state = { feed: '', restarts: 0, received: 0, quit: () => undefined as void }
  const download = async () => {
    const feed = (await (await fetch(state.feed)).json()) as ReturnType<typeof feedOf>
    const file = await fetch(feed.releases[0]!.updateTo.url)
    if (!file.ok) throw new Error('No archive')
    state.received = (await file.arrayBuffer()).byteLength
    // Unpacking takes a while.
    await new Promise((resolve) => setTimeout(resolve, 30))
    listeners.downloaded.forEach((listener) => listener({ releaseName: feed.currentRelease }))
  }
  const framework: UpdateFramework = {
    isSupported: true,
    setFeedAddress: (address) => (state.feed = address),
    checkForUpdates: () => void download().catch(() => listeners.error.forEach((listener) => listener())),
    quitAndInstall() {
      state.restarts++
      state.quit()
    },
    onError: (listener) => (listeners.error.push(() => listener(new Error('framework'))), () => undefined),
    onAvailable: ignored,
    onNotAvailable: ignored,
    onDownloaded: (listener) => (listeners.downloaded.push(listener), () => undefined),
  }
  return { framework, state, fail: () => listeners.error.forEach((listener) => listener()) }
}

async function setUp({ version = '1.9.9', cut = false, recover = async () => undefined as void } = {}) {
  const requests: string[] = []
  const server = { release: '1.10.0' }
  const downloadOrigin = await startHttpServer((request, response) => {
    requests.push(request.url!)
    if (request.url!.endsWith('/releases.json')) {
      response.end(JSON.stringify(feedOf(server.release, downloadOrigin + archivePath(server.release))))
    } else {
      response.setHeader('Content-Length', archive.length)
      if (!cut) return void response.end(archive)
      response.write(archive.subarray(0, 1000))
      setTimeout(() => response.destroy(), 20)
    }
  })
  const native = createFramework()
  const folder = await makeTemporaryFolder()
  const history: UpdateStatus[] = []
  const prepared: string[] = []
  const coordinator = createUpdateCoordinator({
    prepare: async () => void prepared.push('prepare'),
    async recover() {
      prepared.push('recover')
      await recover()
    },
  })
  const updater = createAppUpdater({
    platform: 'darwin-arm64',
    version,
    supported: true,
    installed: true,
    download: createUpdateDownloadBridge(httpFetch, downloadOrigin),
    record: createUpdateLog(folder),
    beforeRestart: coordinator.beforeRestart,
    restartFailed: coordinator.restartFailed,
    native: native.framework,
    fetch: httpFetch,
    changed: (status) => history.push(status),
    now: () => performance.now(),
    downloadOrigin,
  })
  onTestFinished(updater.dispose)
  const states = () => history.map(({ state }) => state).filter((state, index, all) => state !== all[index - 1])
  const reached = (state: string) => vi.waitFor(() => expect(updater.getStatus().state).toBe(state), 3000)
  return { updater, coordinator, native, server, requests, folder, history, prepared, states, reached }
}

test('finds, downloads and installs a release', async () => {
  const { updater, coordinator, native, requests, folder, states, reached, prepared, history } = await setUp()
  await Promise.all([updater.check(), updater.check()])
  await reached('ready')
  expect(requests).toEqual(['/desktop/latest/darwin-arm64/releases.json', archivePath('1.10.0')])
  expect(states()).toEqual(['checking', 'available', 'downloading', 'preparing', 'ready'])
  expect(history.findLast(({ state }) => state === 'preparing')).toMatchObject({ receivedBytes: archive.length })
  expect(native.state.received).toBe(archive.length)
  expect(updater.getStatus()).toEqual({ state: 'ready', currentVersion: '1.9.9', availableVersion: '1.10.0' })

  native.fail()
  await updater.check()
  expect(updater.getStatus().state).toBe('ready')
  const quits: string[] = []
  native.state.quit = () => {
    expect(coordinator.handlesQuit({ cancel: () => quits.push('cancelled') })).toBe(true)
  }
  await updater.install()
  expect([native.state.restarts, prepared, quits]).toEqual([1, ['prepare'], []])

  await vi.waitFor(async () => {
    const lines = (await readFile(join(folder, 'updates.jsonl'), 'utf8')).trim().split('\n')
    expect(lines.map((line) => JSON.parse(line).state)).toEqual(states())
  })
})

test('a failed restart brings back what was drained', async () => {
  const { updater, native, reached, prepared, coordinator } = await setUp()
  await updater.check()
  await reached('ready')
  native.state.quit = () => {
    throw new Error('Not signed')
  }
  expect(await updater.install()).toMatchObject({
    state: 'error',
    message: 'Could not restart to install the update. Try again.',
  })
  expect(prepared).toEqual(['prepare', 'recover'])
  expect(coordinator.blocksActions).toBe(false)
  expect(await updater.install()).toMatchObject({ state: 'downloading' })
  await reached('ready')
})

test('a restart that the framework gives up later is recovered too', async () => {
  const { updater, native, reached, prepared } = await setUp({ recover: () => Promise.reject(new Error('Offline')) })
  await updater.check()
  await reached('ready')
  await updater.install()
  native.fail()
  await vi.waitFor(() =>
    expect(updater.getStatus().message).toBe(
      'Could not restore the computer connection after the update failed. Open Devices to reconnect.',
    ),
  )
  expect(prepared).toEqual(['prepare', 'recover'])
})

test('a cut download says so, and nothing newer is no failure', async () => {
  const cut = await setUp({ cut: true })
  await cut.updater.check()
  await cut.reached('error')
  expect(cut.updater.getStatus()).toMatchObject({
    availableVersion: '1.10.0',
    message: 'Could not download the update. Try again.',
  })

  const { updater, server } = await setUp({ version: '1.10.0' })
  expect(await updater.check()).toEqual({ state: 'current', currentVersion: '1.10.0' })
  server.release = 'newest'
  expect(await updater.install()).toMatchObject({
    state: 'error',
    message: 'Could not check for updates. Try again.',
  })
})

describe('the bridge on this machine', () => {
  const statusOf = (url: string, headers = {}) =>
    new Promise<number>((resolve, reject) => {
      get(url, { headers }, (response) => {
        response.resume()
        response.on('end', () => resolve(response.statusCode!)).on('error', reject)
      }).on('error', reject)
    })

  test('serves one archive, once, to who knows its address', async () => {
    const downloadOrigin = await startHttpServer((_, response) => void response.end(archive))
    const start = createUpdateDownloadBridge(httpFetch, downloadOrigin)
    const progress: unknown[] = []
    const url = downloadOrigin + archivePath('1.10.0')
    await expect(start({ version: '1.10.0', url: `${url}x` }, () => undefined)).rejects.toThrow('Unexpected')
    const bridge = await start({ version: '1.10.0', url }, (each) => progress.push(each))
    const file = bridge.url.replace('releases.json', 'update.zip')
    expect(await statusOf(bridge.url, { Host: 'quillmar.example' })).toBe(403)
    expect(await statusOf(new URL('/update.zip', bridge.url).href)).toBe(404)
    expect(await statusOf(file)).toBe(200)
    expect(await statusOf(file)).toBe(409)
    expect(progress.at(-1)).toEqual({ receivedBytes: archive.length, totalBytes: archive.length, complete: true })
    bridge.dispose()
    await expect(statusOf(bridge.url)).rejects.toThrow()
  })
})

test('a copy from elsewhere asks for the installer', async () => {
  const opened: string[] = []
  const updater = createAppUpdater({
    platform: 'win32-x64',
    version: '1.0.0',
    supported: true,
    installed: false,
    openInstaller: async () => void opened.push('installer'),
    record: async () => undefined,
    beforeRestart: async () => undefined,
    restartFailed: async () => undefined,
    native: createFramework().framework,
    fetch: httpFetch,
    changed: () => undefined,
    now: () => 0,
  })
  expect(await updater.check()).toMatchObject({ state: 'installer-required', installerAvailable: true })
  expect(await updater.install()).toMatchObject({ message: expect.stringContaining('Installer opened') })
  expect(opened).toEqual(['installer'])
  updater.dispose()
  await expect(updater.downloadInstaller()).rejects.toThrow('Installer download is unavailable')
})

test('the log starts anew at one mebibyte', async () => {
  const folder = await makeTemporaryFolder()
  const file = join(folder, 'updates.jsonl')
  await writeFile(file, 'x'.repeat(1024 * 1024))
  const record = createUpdateLog(folder)
  await record({ state: 'checking', previousState: 'idle', phaseMs: 1, elapsedMs: 1, currentVersion: '1.0.0' })
  expect((await stat(`${file}.previous`)).size).toBe(1024 * 1024)
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({ state: 'checking', previousState: 'idle' })
})
