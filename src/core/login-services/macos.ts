import { join } from 'node:path'
import { pause } from '#shared/clock.ts'
import { isDescriptorInstalled, removeDescriptor, writeDescriptor } from './descriptor-file.ts'
import { checkCommand, type LoginServiceDescriptor, type LoginServiceInput, namesOf } from './descriptor.ts'
import { type LoginServiceInstaller, mustSucceed } from './installer.ts'
import type { RunCommand } from './run-command.ts'
import { escapeXml } from './xml.ts'

export const isInApplications = (executable: string, home: string): boolean =>
  ['/Applications/', `${join(home, 'Applications')}/`].some((folder) => executable.startsWith(folder)) &&
  executable.includes('.app/Contents/MacOS/') &&
  !executable.includes('/AppTranslocation/')

export function describeLaunchAgent(input: LoginServiceInput): LoginServiceDescriptor {
  checkCommand(input, 'darwin')
  const { name, marker } = namesOf(input)
  const { file, args } = input.command
  const texts = (list: readonly string[]) => list.map((text) => `    <string>${escapeXml(text)}</string>`).join('\n')
  return {
    name,
    marker,
    path: join(input.home, 'Library/LaunchAgents', `${name}.plist`),
    content: `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${name}</string>
  <key>Comment</key>
  <string>${marker}</string>
  <key>AssociatedBundleIdentifiers</key>
  <array>
${texts([input.bundleId])}
  </array>
  <key>ProgramArguments</key>
  <array>
${texts([file, ...args])}
  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>KeepAlive</key>
  <dict>
    <key>SuccessfulExit</key>
    <false/>
  </dict>
  <key>ThrottleInterval</key>
  <integer>30</integer>
  <key>ProcessType</key>
  <string>Interactive</string>
</dict>
</plist>
`,
  }
}

const launchctl = '/bin/launchctl'
const stopLimitMs = 8_000
const unavailable = 'The user launch service is unavailable'
const unknown = 'Unknown startup service'

export function createLaunchAgentInstaller(
  descriptor: LoginServiceDescriptor,
  execute: RunCommand,
  uid = process.getuid?.(),
): LoginServiceInstaller {
  const domain = `gui/${uid}`
  const target = `${domain}/${descriptor.name}`
  const installed = () => isDescriptorInstalled(descriptor)

  async function isLoaded(): Promise<boolean> {
    const { code } = await execute(launchctl, ['print', target])
    if (code === 0) return true
    if (code === 3 || code === 113) return false
    throw new Error(unavailable)
  }

  async function stop(): Promise<void> {
    await mustSucceed(execute, launchctl, ['bootout', target])
    const deadline = performance.now() + stopLimitMs
    while (await isLoaded()) {
      if (performance.now() >= deadline) throw new Error('The background startup service is still stopping')
      await pause(100)
    }
  }

  /** Leaves nothing of ours loaded, and does not touch what another program has put there. */
  async function unload(): Promise<void> {
    const isOurs = await installed()
    if (uid === undefined || uid < 1) throw new Error('A logged-in user is required')
    if (!(await isLoaded())) return
    if (!isOurs) throw new Error(unknown)
    await stop()
  }

  return {
    installed,
    async running() {
      if (!(await installed())) return false
      const { code, stdout } = await execute(launchctl, ['print', target])
      return code === 0 && /^\s*state = running$/m.test(stdout)
    },
    async install() {
      await unload()
      await writeDescriptor(descriptor)
      await mustSucceed(execute, launchctl, ['bootstrap', domain, descriptor.path])
    },
    async remove() {
      await unload()
      await removeDescriptor(descriptor)
    },
  }
}
