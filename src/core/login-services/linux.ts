import { join } from 'node:path'
import { isDescriptorInstalled, removeDescriptor, writeDescriptor } from './descriptor-file.ts'
import { checkCommand, type LoginServiceDescriptor, type LoginServiceInput, namesOf } from './descriptor.ts'
import { type LoginServiceInstaller, mustSucceed } from './installer.ts'
import type { RunCommand } from './run-command.ts'

/** A percent sign begins a name that systemd replaces. */
const plain = (text: string) => text.replaceAll('%', '%%')

const quoted = (word: string) => `"${plain(word).replace(/[\\"]/g, '\\$&')}"`

export function describeUnit(input: LoginServiceInput): LoginServiceDescriptor {
  checkCommand(input, 'linux')
  const { name, marker, description } = namesOf(input)
  const { file, args } = input.command
  return {
    name,
    marker,
    path: join(input.home, '.config/systemd/user', `${name}.service`),
    // A program that was removed while its owner was logged out is no failure. Only the main process ends with the unit:
    // a window that was opened from the icon, and the commands of agents, belong to it too.
    content: `# ${marker}
[Unit]
Description=${description}
PartOf=graphical-session.target
After=graphical-session.target
ConditionPathExists=${plain(file)}
StartLimitIntervalSec=300
StartLimitBurst=3

[Service]
Type=simple
ExecStart=:${[file, ...args].map(quoted).join(' ')}
KillMode=process
TimeoutStopSec=8
Restart=on-failure
RestartSec=10
StandardOutput=null
StandardError=null

[Install]
WantedBy=graphical-session.target
`,
  }
}

const unavailable = 'The user service is unavailable'
const unknown = 'Unknown startup service'

/** Whether the desktop says when the person's session begins, which is when the service starts. */
export async function hasGraphicalSession(execute: RunCommand): Promise<boolean> {
  return (await execute('systemctl', ['--user', 'is-active', 'graphical-session.target'])).code === 0
}

export function createUnitInstaller(descriptor: LoginServiceDescriptor, execute: RunCommand): LoginServiceInstaller {
  const unit = `${descriptor.name}.service`
  const ask = (...args: readonly string[]) => execute('systemctl', ['--user', ...args])
  const change = (...args: readonly string[]) => mustSucceed(execute, 'systemctl', ['--user', ...args])
  const installed = () => isDescriptorInstalled(descriptor)

  return {
    installed,
    running: async () => (await installed()) && (await ask('is-active', unit)).code === 0,
    async install() {
      const isOurs = await installed()
      await change('is-active', 'graphical-session.target')
      const { code, stdout } = await ask('show', unit, '--property=LoadState', '--value')
      if (code !== 0) throw new Error(unavailable)
      if (!isOurs && stdout.trim() !== 'not-found') throw new Error(unknown)
      await writeDescriptor(descriptor)
      // This has the manager read the file too.
      await change('enable', '--now', unit)
    },
    async remove() {
      // Most people never had one, and some desktops have nobody to ask.
      if (!(await installed())) return
      const { code } = await ask('is-active', unit)
      if (code !== 0 && code !== 3 && code !== 4) throw new Error(unavailable)
      await change('stop', unit)
      await change('disable', unit)
      await removeDescriptor(descriptor)
      await change('daemon-reload')
      // Else one that had ended with a failure would stay in the lists. Most have not, which is an error here.
      await ask('reset-failed', unit)
    },
  }
}
