import { chmod, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { App } from '#platform/contract.ts'
import { openLoginSession } from '#platform/linux/testing/login-session.ts'
import { channelIdentityFor } from '#shared/channel-identity.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { installationOf } from './installation.ts'
import { resolveBackgroundStartup } from './resolve.ts'

const profile = { channel: 'release', scope: 'a'.repeat(64), dataDirectory: '/nowhere' } as const
const awkward = [
  '--plain',
  'two words',
  '',
  '%h %% %',
  '$HOME ${HOME}',
  '"quoted" \'words\'',
  'C:\\new\\',
  ';',
  'ä 🪶',
  ':-@+!',
]

/** Writes down what it was given, and stays. */
const program = (folder: string) => `#!/bin/sh
printf '%s\\0' "$@" >'${folder}/arguments.part'
mv '${folder}/arguments.part' '${folder}/arguments'
exec sleep 1000
`

/** Not in the temporary folder, from which nothing is started at login. */
async function makeLastingFolder(): Promise<string> {
  const folder = await mkdtemp(join(homedir(), '.quillmar test %n '))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

async function openPlace() {
  const home = await makeTemporaryFolder()
  const session = await openLoginSession(home)
  if (!session) return null
  onTestFinished(session.close)
  const folder = await makeLastingFolder()
  const executable = join(folder, 'program')
  await writeFile(executable, program(folder))
  await chmod(executable, 0o755)
  const resolve = (more = {}) =>
    resolveBackgroundStartup({
      platform: 'linux',
      kind: 'device',
      packaged: true,
      bundleId: 'com.example',
      execute: session.run,
      profile,
      executable,
      home,
      args: awkward,
      ...more,
    })
  const given = async () => (await readFile(join(folder, 'arguments'), 'utf8')).split('\0').slice(0, -1)
  return { session, home, folder, executable, resolve, given }
}

test(
  'a service is started with each login, with its arguments as they were, until it is removed',
  { timeout: 120_000 },
  async (context) => {
    const place = await openPlace()
    if (!place) return context.skip('This machine allows no session of its own')
    const { session, home, folder, executable, resolve, given } = place
    expect(await resolve()).toMatchObject({ startup: null, unavailable: expect.stringContaining('This desktop') })
    await session.login()
    const { startup, remove } = await resolve()
    await startup!.install()
    expect(await startup!.running()).toBe(true)
    await vi.waitFor(async () => expect(await given()).toEqual(awkward), 5_000)

    await session.logout()
    expect(await startup!.running()).toBe(false)
    await rm(join(folder, 'arguments'))
    await session.login()
    await vi.waitFor(async () => expect(await given()).toEqual(awkward), 5_000)

    // A later version may want other arguments, and people change their mind often.
    await session.run('systemctl', ['--user', 'stop', 'com.quillmar.*'])
    await (await resolve({ args: ['new'] })).startup!.install()
    await vi.waitFor(async () => expect(await given()).toEqual(['new']), 5_000)
    for (let times = 0; times < 3; times += 1) {
      await remove()
      await startup!.install()
    }
    await remove()
    expect(await startup!.running()).toBe(false)
    const units = join(home, '.config/systemd/user')
    expect(await readdir(units, { recursive: true })).toEqual(['desktop.target'])

    await startup!.install()
    await session.logout()
    await rm(executable)
    await session.login()
    const { stdout } = await session.run('systemctl', ['--user', 'list-units', '--failed', '--plain', '--no-legend'])
    expect(stdout).toBe('')
    await remove()
  },
)

test('what is not ours is neither replaced nor ended', async (context) => {
  const place = await openPlace()
  if (!place) return context.skip('This machine allows no session of its own')
  const { session, home, resolve } = place
  await session.login()
  const { startup, remove } = await resolve()
  const name = `com.quillmar.device.release.${'a'.repeat(24)}.service`
  const file = join(home, '.config/systemd/user', name)
  const foreign = '[Service]\nExecStart=sleep 1000\n'
  await writeFile(file, foreign)
  for (const change of [startup!.install, startup!.running, remove]) {
    await expect(change()).rejects.toThrow('Unknown startup descriptor')
  }
  expect(await readFile(file, 'utf8')).toBe(foreign)
  await rm(file)

  await session.run('systemd-run', ['--user', `--unit=${name}`, 'sleep', '1000'])
  await expect(startup!.install()).rejects.toThrow('Unknown startup service')
  await remove()
  expect((await session.run('systemctl', ['--user', 'is-active', name])).code).toBe(0)
})

test('a machine without a service manager keeps nobody from signing out', async () => {
  const home = await makeTemporaryFolder()
  const execute = async () => ({ code: 1, stdout: '' })
  const options = { kind: 'device', packaged: true, bundleId: 'com.example', profile, home, execute, args: [] } as const
  const places = ['/tmp/quillmar', '/opt/.mount_x/quillmar', '/opt/"quillmar"', '/opt/missing/quillmar']
  for (const executable of places) {
    const { startup, unavailable, remove } = await resolveBackgroundStartup({
      ...options,
      platform: 'linux',
      executable,
    })
    expect([startup, unavailable]).toEqual([null, 'Install Quillmar to enable background startup.'])
    await remove()
  }
})

test('only an application inside an image is started through it', () => {
  vi.stubEnv('APPDIR', '/tmp/.mount_a')
  vi.stubEnv('APPIMAGE', '/home/ada/a.AppImage')
  onTestFinished(() => void vi.unstubAllEnvs())
  const imageOf = (launcher: string) => {
    const app = { launcher, folder: () => '/home/ada', switchValue: () => undefined } as Partial<App> as App
    return installationOf(app, channelIdentityFor('release')).appImage
  }
  expect(imageOf('/tmp/.mount_a/usr/bin/quillmar')).toBe('/home/ada/a.AppImage')
  expect(imageOf('/usr/bin/quillmar')).toBeUndefined()
})
