import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

/** A person's session on this machine, with a real service manager that knows nothing of the machine's own. */
export interface LoginSession {
  readonly env: NodeJS.ProcessEnv
  /** Runs a program inside, where process ids are others than outside. */
  run(program: string, args: readonly string[]): Promise<{ readonly code: number | null; readonly stdout: string }>
  /** The same for one that goes on. */
  commandOf(program: string, args: readonly string[]): readonly [string, readonly string[]]
  /** What the desktop does when the person signs in. */
  login(): Promise<void>
  logout(): Promise<void>
  /** Ends everything inside. */
  close(): Promise<void>
}

/** It lives as long as its standard input, so it ends with us, however we end. */
const setUp = `
set -e
mount --make-rprivate /
mount -t proc proc /proc
mount -t tmpfs tmpfs /run/systemd
mkdir /run/systemd/system
umount -R /sys/fs/cgroup
mount -t cgroup2 cgroup2 /sys/fs/cgroup
mkdir "/sys/fs/cgroup/$GROUP"
echo $$ >"/sys/fs/cgroup/$GROUP/cgroup.procs"
# It is there before any desktop.
env -u DISPLAY /lib/systemd/systemd --user &
until systemctl --user is-system-running 2>/dev/null | grep -q .; do sleep .05; done
systemctl --user import-environment $IMPORTED
echo ready
cat >/dev/null
`

/** A group can only go when the groups in it are gone, and its processes are. */
const cleanUp = `
mount --make-rprivate /
umount -R /sys/fs/cgroup
mount -t cgroup2 cgroup2 /sys/fs/cgroup
for try in $(seq 50); do
  find "/sys/fs/cgroup/$GROUP" -depth -type d -exec rmdir {} + 2>/dev/null && exit
  sleep .1
done
`

const desktopTarget = `[Unit]
BindsTo=graphical-session.target
After=graphical-session.target
`

/** The process that is the first one inside, as it is called out here. */
async function firstInside({ pid }: ChildProcess): Promise<string> {
  const children = await readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')
  return children.trim()
}

/** Null where a machine does not allow it, as for everybody but root. `imported` reaches all that is started at login. */
export async function openLoginSession(home: string, imported: NodeJS.ProcessEnv = {}): Promise<LoginSession | null> {
  const runtimeFolder = join(home, 'run')
  const units = join(home, '.config/systemd/user')
  await mkdir(runtimeFolder, { mode: 0o700 })
  await mkdir(units, { recursive: true, mode: 0o700 })
  await writeFile(join(units, 'desktop.target'), desktopTarget)
  const { DISPLAY: _, WAYLAND_DISPLAY: __, XDG_CONFIG_HOME: ___, XDG_DATA_HOME: ____, ...own } = process.env
  const env = {
    ...own,
    ...imported,
    HOME: home,
    XDG_RUNTIME_DIR: runtimeFolder,
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(runtimeFolder, 'bus')}`,
  }
  const GROUP = `quillmar-test-${process.pid}-${Date.now()}`
  const IMPORTED = ['PATH', ...Object.keys(imported)].join(' ')
  const session = spawn('unshare', ['--mount', '--pid', '--fork', '--kill-child', 'bash', '-c', setUp], {
    env: { ...env, GROUP, IMPORTED },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  session.stdin.on('error', () => undefined)
  const isReady = await Promise.race([
    once(createInterface({ input: session.stdout }), 'line').then(() => true),
    once(session, 'exit').then(() => false),
    once(session, 'error').then(() => false),
  ])
  if (!isReady) return null

  const inside = await firstInside(session)
  const commandOf: LoginSession['commandOf'] = (program, args) => [
    'nsenter',
    [`--target=${inside}`, '--mount', '--pid', '--wdns=/', program, ...args],
  ]
  const run: LoginSession['run'] = (program, args) =>
    new Promise((resolve) => {
      execFile(...commandOf(program, args), { env }, (error, stdout) =>
        resolve({ code: error ? (typeof error.code === 'number' ? error.code : null) : 0, stdout }),
      )
    })
  const manage = async (...args: readonly string[]) => {
    const { code } = await run('systemctl', ['--user', ...args])
    if (code !== 0) throw new Error(`systemctl --user ${args.join(' ')} ended with ${code}`)
  }
  return {
    env,
    run,
    commandOf,
    login: () => manage('start', 'desktop.target'),
    logout: () => manage('stop', 'desktop.target', 'graphical-session.target'),
    async close() {
      const ended = once(session, 'exit')
      session.stdin.end()
      await ended
      const cleaner = spawn('unshare', ['--mount', 'bash', '-c', cleanUp], { env: { ...env, GROUP }, stdio: 'ignore' })
      await once(cleaner, 'exit')
    },
  }
}
