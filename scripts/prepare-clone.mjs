// Makes a fresh clone ready and goes on with `npm run <next>`. It runs on whatever Node started npm, so it uses
// built-in modules only; the newer Node of the project is found by the next `npm run` alone.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const [next, ...rest] = process.argv.slice(2)

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

// The same that the application looks for.
const browsers = JSON.parse(readFileSync(join(root, 'src/platform/linux/browser-names.json'), 'utf8'))

const needs = [
  { package: 'chromium', isThere: () => Boolean(process.env.QUILLMAR_CHROMIUM) || browsers.some(isOnPath) },
  { package: 'dbus-daemon', isThere: () => isOnPath('dbus-run-session') },
  { package: 'gnome-keyring', isThere: () => isOnPath('gnome-keyring-daemon') },
  { package: 'xdg-utils', isThere: () => isOnPath('xdg-open') },
  {
    package: 'libatomic1',
    isThere: () =>
      ['/usr/lib', '/usr/lib64', '/lib', '/lib64']
        .flatMap((folder) => ['', 'x86_64-linux-gnu', 'aarch64-linux-gnu'].map((triplet) => join(folder, triplet)))
        .some((folder) => existsSync(join(folder, 'libatomic.so.1'))),
  },
]
// Tests open windows on a screen that nobody sees.
if (next === 'check') {
  needs.push(
    { package: 'xvfb', isThere: () => isOnPath('Xvfb') },
    { package: 'openbox', isThere: () => isOnPath('openbox') },
    { package: 'xdotool', isThere: () => isOnPath('xdotool') },
    { package: 'xclip', isThere: () => isOnPath('xclip') },
    { package: 'x11-xkb-utils', isThere: () => isOnPath('setxkbmap') },
    { package: 'openssl', isThere: () => isOnPath('openssl') },
    { package: 'dpkg', isThere: () => isOnPath('dpkg-deb') },
    { package: 'binutils', isThere: () => isOnPath('strip') },
    // They watch and use the computer of an agent.
    { package: 'tigervnc-standalone-server', isThere: () => isOnPath('Xtigervnc') },
  )
}

function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (error) throw error
  if (status !== 0) process.exit(status ?? 1)
}

function installSystemPackages() {
  const missing = needs.filter((need) => !need.isThere()).map((need) => need.package)
  if (missing.length === 0) return
  const command = `apt-get install -y ${missing.join(' ')}`
  if (process.getuid?.() !== 0 || !isOnPath('apt-get')) {
    console.error(`These system packages are missing: ${missing.join(', ')}. On Debian: sudo ${command}`)
    process.exit(1)
  }
  console.log(`Installing ${missing.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  run('apt-get', ['update', '-q'], { env, stdio: ['ignore', 'ignore', 'inherit'] })
  run('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...missing], {
    env,
    stdio: ['ignore', 'ignore', 'inherit'],
  })
}

function installNodePackages() {
  const stamp = join(root, 'node_modules', '.cache', 'installed-lock')
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])
  mkdirSync(dirname(stamp), { recursive: true })
  writeFileSync(stamp, lock)
}

installSystemPackages()
installNodePackages()
const last = spawn('npm', ['run', '--silent', next, ...(rest.length > 0 ? ['--', ...rest] : [])], {
  cwd: root,
  stdio: 'inherit',
})
// Ctrl+C reaches it by itself, and it ends in its own order.
process.on('SIGINT', () => undefined)
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => last.kill('SIGTERM'))
last.once('exit', (code) => process.exit(code ?? 1))
