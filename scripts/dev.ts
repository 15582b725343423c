/** The application against the stand-in service, as a person would use it. Everything it keeps lies in `.dev/`. */
import { spawn } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { delimiter, join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { connectSessionBus } from '#platform/linux/bus.ts'
import { findBrowserProgram } from '#platform/linux/find-chromium.ts'
import { startPrivateBus } from '#platform/linux/testing/private-bus.ts'
import { runStep } from './run-steps.ts'

const root = resolve(import.meta.dirname, '..')
const folder = join(root, '.dev')

async function hasKeyring(): Promise<boolean> {
  const service = {
    service: 'org.freedesktop.secrets',
    path: '/org/freedesktop/secrets',
    interface: 'org.freedesktop.Secret.Service',
  }
  const bus = await connectSessionBus().catch(() => null)
  const collection = await bus?.call(service, 'ReadAlias', 's', ['default']).catch(() => '/')
  bus?.close()
  return collection !== undefined && collection !== '/'
}

/** Gives a folder for the `PATH`, whose `xdg-open` starts a browser that root may use. */
async function makeOpenerForRoot(): Promise<string> {
  const programs = join(folder, 'programs')
  const command = [
    findBrowserProgram(),
    `--user-data-dir=${join(folder, 'browser')}`,
    '--no-sandbox',
    // Hides the warning about that.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    // Containers have little shared memory.
    '--disable-dev-shm-usage',
  ]
  const words = command.map((word) => `'${word.replaceAll("'", String.raw`'\''`)}'`)
  await mkdir(programs, { recursive: true })
  await writeFile(join(programs, 'xdg-open'), `#!/bin/sh\nexec ${words.join(' ')} "$@"\n`, { mode: 0o700 })
  return programs
}

// Whatever is missing here is said in one sentence; a stack would only hide it.
process.once('uncaughtException', (error) => {
  console.error(error.message)
  process.exit(1)
})

await mkdir(folder, { recursive: true, mode: 0o700 })
await runStep('npm', ['run', '--silent', 'build'])

const env: NodeJS.ProcessEnv = { ...process.env }
const bus = (await hasKeyring()) ? null : await startPrivateBus(join(folder, 'keyring'))
await bus?.startKeyring('development')
if (bus) env.DBUS_SESSION_BUS_ADDRESS = bus.address

async function startService(...options: readonly string[]) {
  // In a session of its own, so that Ctrl+C ends the application first and what it stands on afterwards.
  const child = spawn('node', ['service/main.ts', '--state', join(folder, 'service.json'), ...options], {
    cwd: root,
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let voiceOrigin = ''
  const origin = await new Promise<string>((found, fail) => {
    child.once('exit', () => fail(new Error('The stand-in service did not start.')))
    createInterface({ input: child.stdout }).on('line', (line) => {
      console.log(line)
      voiceOrigin = /Stand-in voice provider: (\S+)/.exec(line)?.[1] ?? voiceOrigin
      const address = /Stand-in service: (\S+)/.exec(line)
      if (address) found(address[1]!)
    })
  })
  return { child, origin, voiceOrigin }
}

// Its last port keeps the sign-in valid. Somebody else may have taken that one meanwhile.
const { child: service, origin, voiceOrigin } = await startService().catch(() => startService('--port', '0'))
env.QUILLMAR_DESKTOP_ORIGIN = origin
env.QUILLMAR_VOICE_ORIGIN = voiceOrigin

const switches = [`--device-app-data=${join(folder, 'data')}`, ...process.argv.slice(2)]
if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.log('There is no display, so the application runs without a window. Attach to the DevTools address below.')
  switches.push('--headless', '--remote-debugging-port=0')
  env.BROWSER = join(root, 'scripts', 'approve-sign-in.mjs')
  delete env.XDG_CURRENT_DESKTOP
} else if (process.getuid?.() === 0) {
  console.log('You are root, so web addresses open in a Chromium without its sandbox, with a profile in .dev/browser.')
  env.PATH = `${await makeOpenerForRoot()}${delimiter}${env.PATH}`
}

const app = spawn('npm', ['run', '--silent', 'app', '--', ...switches], { cwd: root, env, stdio: 'inherit' })
// Ctrl+C reaches the application by itself.
process.on('SIGINT', () => undefined)
// The second one says that the terminal was closed.
for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.kill('SIGTERM'))
const code = await new Promise<number>((done) => app.once('exit', (exitCode) => done(exitCode ?? 1)))
service.kill()
await bus?.stop()
process.exitCode = code
