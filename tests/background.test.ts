import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:https'
import type { AddressInfo } from 'node:net'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { createAdaptorServer } from '@hono/node-server'
import { expect, onTestFinished, test } from 'vitest'
import { whenKeyringIsServed } from '#platform/linux/testing/keyring-served.ts'
import { openLoginSession } from '#platform/linux/testing/login-session.ts'
import { createStandInService } from '../service/create-service.ts'
import { runStep } from '../scripts/run-steps.ts'
import { startApplication } from './support/application.ts'
import { openDesktop } from './support/desktop.ts'
import { call, eventually } from './support/house.ts'

const agentId = 'agent_moss'

async function makeFolder(place: string): Promise<string> {
  const folder = await mkdtemp(join(place, 'quillmar-login-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }))
  return folder
}

/** What is installed speaks to nobody without a certificate. */
async function startSafeService(folder: string) {
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')]
  const kind = [
    '-x509',
    '-newkey',
    'ec',
    '-pkeyopt',
    'ec_paramgen_curve:prime256v1',
    '-nodes',
    '-subj',
    '/CN=localhost',
  ]
  const names = ['-addext', 'subjectAltName=IP:127.0.0.1', '-keyout', key, '-out', certificate]
  await once(spawn('openssl', ['req', ...kind, ...names], { stdio: 'ignore' }), 'exit')
  const service = createStandInService({ lendsComputers: true })
  const server = createAdaptorServer({
    fetch: service.app.fetch,
    createServer,
    serverOptions: { key: await readFile(key), cert: await readFile(certificate) },
  }) as Server
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return { service, certificate, origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

/** A package leaves tools out, so they get in with the browser. */
const openBrowser = `#!/bin/sh
exec "$(command -v chromium google-chrome | head -n 1)" --remote-debugging-port=0 "$@"
`

/** Has the package's own script find this one person, and the program where the test has put it. */
const removePackage = (home: string, script: string) => `
mount -t tmpfs tmpfs /run/user && mkdir /run/user/0 && mount --bind ${home}/run /run/user/0
sed 's#^root:.*#root:x:0:0:root:${home}:/bin/sh#' /etc/passwd >${home}/passwd && mount --bind ${home}/passwd /etc/passwd
sh ${script} remove
`

test('a lent computer works on without the window and from login on, until the package goes', async (context) => {
  const home = await makeFolder(tmpdir())
  // Nothing in the temporary folder may start at login.
  const installed = await makeFolder(homedir())
  const { service, certificate, origin } = await startSafeService(home)
  const desktop = await openDesktop()
  onTestFinished(desktop.close)
  const browser = join(home, 'browser')
  await writeFile(browser, openBrowser, { mode: 0o755 })
  const shared = { DISPLAY: desktop.env.DISPLAY, NODE_EXTRA_CA_CERTS: certificate, QUILLMAR_CHROMIUM: browser }
  const session = await openLoginSession(home, shared)
  if (!session) return context.skip('This machine allows no session of its own')
  onTestFinished(session.close)
  const keyring = spawn(...session.commandOf('gnome-keyring-daemon', ['--unlock', '--components=secrets']), {
    env: session.env,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  keyring.stdin!.end('test')
  await whenKeyringIsServed(session.env.DBUS_SESSION_BUS_ADDRESS!)
  await session.login()

  await runStep('npm', ['run', '--silent', 'package', '--', '--quick'], {
    QUILLMAR_BUILD_DIR: installed,
    NODE_ENV: 'production',
  })
  const [file] = await readdir(installed)
  await runStep('dpkg-deb', ['-R', join(installed, file!), join(installed, 'package')])
  const program = join(installed, 'package/usr/bin/quillmar-desktop')
  const [enter, its] = session.commandOf(program, [])
  const starter = join(home, 'start')
  await writeFile(starter, `#!/bin/sh\nexec ${enter} ${its.join(' ')} "$@"\n`, { mode: 0o755 })
  const start = () =>
    startApplication({ command: starter, origin, dataFolder: join(home, '.config'), desktop, env: session.env })
  const running = async (pattern: string) =>
    (await session.run('pgrep', ['-f', '--', pattern])).stdout.split('\n').length - 1
  const press = async (title: string, ...keys: readonly string[]) => {
    await eventually(() => desktop.act('search', '--onlyvisible', '--name', title))
    // Its buttons are deaf at first.
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    await desktop.act('key', ...keys)
  }

  const first = await start()
  await call(first, 'signIn')
  const deviceId = await eventually(async () => {
    const status = await call(first, 'deviceBackgroundStatus')
    expect(status).toMatchObject({ supported: true, enabled: false, deviceId: expect.any(String), pending: false })
    return (status as { deviceId: string }).deviceId
  })
  const lent = call(first, 'enableLocalDevice', deviceId)
  await press('Agent access', 'Tab', 'Return')
  expect(await lent).toMatchObject({ enabled: true })
  const body = JSON.stringify({ agent_id: agentId, capabilities: ['processes'] })
  const path = `/api/v1/organizations/org_tern/devices/${deviceId}/grants`
  expect(await call(first, 'request', { method: 'POST', path, body })).toMatchObject({ status: 201 })
  const order = (script: string) =>
    service.deviceWork.order({
      deviceId,
      agentId,
      command: 'system.run',
      parameters: { command: ['sh', '-c', script], cwd: home },
    })

  const enabling = call(first, 'setDeviceBackground', true)
  await press('Keep this computer connected', 'Tab', 'Return')
  expect(await enabling).toMatchObject({ enabled: true })
  const slow = order('sleep 3; echo done')
  await desktop.act('search', '--onlyvisible', '--name', '^Quillmar$', 'windowactivate', '--sync', 'key', 'alt+F4')
  await eventually(() => expect(first.process.exitCode).toBe(0))
  expect(await slow).toMatchObject({ result: { stdout: 'done\n' } })

  await session.logout()
  await eventually(async () => expect(await running('--foreground|--device-background')).toBe(0))
  await session.login()
  expect(await order('echo again')).toMatchObject({ result: { stdout: 'again\n' } })

  const second = await start()
  await eventually(async () => expect(await call(second, 'deviceBackgroundStatus')).toMatchObject({ enabled: true }))
  const script = join(home, 'remove')
  const ownScript = await readFile(join(installed, 'package/DEBIAN/prerm'), 'utf8')
  await writeFile(script, ownScript.replace('/usr/bin/quillmar-desktop', program))
  expect(await session.run('sh', ['-c', removePackage(home, script)])).toEqual({ code: 0, stdout: '' })
  expect(await running('--foreground|--device-background')).toBe(0)
  expect(await readdir(join(home, '.config/systemd/user'))).toEqual(['desktop.target'])
  expect(await call(second, 'status')).toMatchObject({ state: 'signed_in' })
})
