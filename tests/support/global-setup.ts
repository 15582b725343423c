import { readdirSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { readProtectionKey } from '#platform/linux/secret-service.ts'
import { startPrivateBus } from '#platform/linux/testing/private-bus.ts'
import { runStep } from '../../scripts/run-steps.ts'
import { builtCore } from './application.ts'

const source = resolve(import.meta.dirname, '../../src')

/** The application's own files, and their folders, which tell of what was removed. */
function isBuildOld(): boolean {
  const built = statSync(builtCore, { throwIfNoEntry: false })?.mtimeMs ?? 0
  const files = readdirSync(source, { recursive: true, encoding: 'utf8' })
  return files.some((file) => !file.includes('.test.') && statSync(join(source, file)).mtimeMs > built)
}

/** The present build, and one bus with a keyring for all tests, whatever the machine runs. */
export default async function setup(): Promise<() => Promise<void>> {
  // Under the tests' own environment it would be a development build.
  if (isBuildOld()) await runStep('npm', ['run', '--silent', 'build'], { NODE_ENV: 'production' })
  const bus = await startPrivateBus()
  await bus.startKeyring()
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.address
  // Several first starts at once, which one person never has, would each make a key.
  await readProtectionKey('Quillmar Dev')
  return bus.stop
}
