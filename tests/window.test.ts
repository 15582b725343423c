import { spawnSync } from 'node:child_process'
import { chown } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import { asUser, builtCore, ordinaryUser } from './support/application.ts'
import { buildHouse, call, eventually } from './support/house.ts'

test('the page knows when its window is minimised, and asks for less until it is back', async () => {
  const { service, start, openDesktop } = await buildHouse()
  const desktop = await openDesktop()
  const application = await start({ desktop })
  const { page } = application
  await call(application, 'signIn')
  const polls = () => service.log.find('/subagents').length
  await eventually(() => expect(polls()).toBeGreaterThan(0))
  const reads = () => service.log.find('/local_threads/').length
  await page.getByRole('button', { name: 'Toggle workspace for Juniper' }).click()
  await page.getByRole('button', { name: /^Port the ticket printer/ }).click()
  await page.getByText('12 mm is fine').waitFor()
  await page.evaluate(() => {
    const { quillmar } = globalThis as unknown as { quillmar: DesktopBridge }
    quillmar.onWindowVisibility((isVisible) => (document.documentElement.dataset.isVisible = String(isVisible)))
  })
  const isVisible = () => page.evaluate(() => document.documentElement.dataset.isVisible)

  const window = await desktop.act('getactivewindow')
  await desktop.act('windowminimize', window)
  await eventually(async () => expect(await isVisible()).toBe('false'))
  // What is under way may end.
  await pause(1500)
  service.log.clear()
  await pause(8000)
  expect([polls(), reads()]).toEqual([0, 0])

  await desktop.act('windowactivate', window)
  await eventually(async () => expect(await isVisible()).toBe('true'))
  await eventually(() => expect(polls()).toBeGreaterThan(0))
  await eventually(() => expect(reads()).toBeGreaterThan(0))
})

test('a window that was maximised and restored is where it was', async () => {
  const { start, openDesktop } = await buildHouse()
  const desktop = await openDesktop('1600x1000')
  const { page } = await start({ desktop })
  const place = () => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight])
  const before = await place()
  const [left, top, width] = before as [number, number, number]
  const pressTitle = async (x: number, y: number) =>
    desktop.act('mousemove', String(x), String(y), 'click', '--repeat', '2', '--delay', '50', '1')

  await pressTitle(left + width / 2, top - 8)
  await eventually(async () => expect((await place())[2]).toBe(1600))
  await pressTitle(800, 8)
  await eventually(async () => expect(await place()).toEqual(before))
})

// A clone in root's own folder is closed to everybody else.
const canStart = spawnSync(process.execPath, ['--check', builtCore], asUser(ordinaryUser)).status === 0

test.runIf(canStart)('the browser shows no warning above the page, also to whoever is not root', async () => {
  const { start, openDesktop, dataFolder } = await buildHouse()
  if (ordinaryUser !== undefined) await chown(dataFolder, ordinaryUser, ordinaryUser)
  const { page } = await start({
    desktop: await openDesktop(),
    uid: ordinaryUser,
    env: { HOME: dataFolder, XDG_CONFIG_HOME: dataFolder, XDG_DATA_HOME: dataFolder },
    switches: ['--password-store=basic'],
  })
  await page.getByRole('button', { name: 'Sign in' }).waitFor()
  expect(await page.evaluate(() => outerHeight - innerHeight)).toBe(0)
})
