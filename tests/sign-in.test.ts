import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { readSavedState } from '../service/sessions.ts'
import type { Application } from './support/application.ts'
import { buildHouse, call, eventually } from './support/house.ts'

const run = promisify(execFile)

const session = (house: { dataFolder: string }) => join(house.dataFolder, 'Quillmar Dev', 'session.bin')

async function findWindow({ page }: Application) {
  const session = await page.context().newCDPSession(page)
  return { session, ...(await session.send('Browser.getWindowForTarget')) }
}

test('stays signed in after a restart, in the same place, and keeps the token to itself', async () => {
  const stateFile = join(await mkdtemp(join(tmpdir(), 'quillmar-service-')), 'state.json')
  const house = await buildHouse({ stateFile })
  const first = await house.start()
  expect(await call(first, 'status')).toMatchObject({ state: 'signed_out' })
  await call(first, 'signIn')
  expect(await call(first, 'status')).toMatchObject({ state: 'signed_in', organizationId: 'org_tern' })
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'))
  const place = { left: 40, top: 30, width: 1010, height: 704 }
  const { session: devTools, windowId } = await findWindow(first)
  await devTools.send('Browser.setWindowBounds', { windowId, bounds: place })
  await eventually(() => expect(existsSync(join(house.dataFolder, 'Quillmar Dev', 'window.json'))).toBe(true))
  const answer = await call(first, 'request', { method: 'GET', path: '/api/v1/me' })
  expect(answer).toMatchObject({ status: 200 })
  // The browser writes it some seconds later. On a busy machine it may end without having done so.
  await eventually(() =>
    run('grep', ['-rqa', 'kept', join(house.dataFolder, 'Quillmar Dev', 'page', 'Default', 'Local Storage')]),
  )
  await first.quit()

  const [token] = Object.keys(readSavedState(stateFile).tokens!)
  const { stdout } = await run('grep', ['-rl', token!, house.dataFolder]).catch((error: { stdout: string }) => error)
  expect(stdout).toBe('')

  const second = await house.start()
  expect(await call(second, 'status')).toMatchObject({ state: 'signed_in', userId: 'usr_ada' })
  expect(await second.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes')
  await eventually(async () => expect((await findWindow(second)).bounds).toMatchObject(place))
  await call(second, 'signOut')
  expect(existsSync(session(house))).toBe(false)
})

test('a sign-in that is denied or runs out ends with one sentence, and can be tried again', async () => {
  const house = await buildHouse()
  const application = await house.start()
  const message = 'Sign-in could not finish. Try again in your browser.'
  for (const answer of ['deny', 'expire'] as const) {
    house.service.faults.set({ signIn: answer })
    await call(application, 'signIn')
    expect(await call(application, 'status'), answer).toMatchObject({ state: 'error', step: 'approval', message })
  }
  house.service.faults.clear()
  await call(application, 'signIn')
  expect(await call(application, 'status')).toMatchObject({ state: 'signed_in' })
})

test('a waiting sign-in can be cancelled', async () => {
  const house = await buildHouse()
  const application = await house.start({ env: { APPROVE_SIGN_IN: 'no' } })
  const flow = call(application, 'signIn')
  await eventually(() => expect(house.service.log.find('exchange').length).toBeGreaterThan(0))
  await call(application, 'signOut')
  await flow
  expect(await call(application, 'status')).toMatchObject({ state: 'signed_out' })
  expect(await house.openedAddresses()).toEqual([expect.stringContaining(`${house.origin}/auth/cli?`)])
})

test('without a keyring nothing is signed in and nothing is written', async () => {
  const house = await buildHouse()
  const application = await house.start({ env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } })
  await call(application, 'signIn')
  expect(await call(application, 'status')).toMatchObject({
    state: 'error',
    step: 'storage',
    message: 'Could not save your sign-in. Restart Quillmar and try again.',
  })
  expect(existsSync(session(house))).toBe(false)
})
