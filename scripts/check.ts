/** Every check of the project, inside a private bus with a keyring, so that a machine without a desktop will do. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startPrivateBus } from './private-bus.ts'
import { runStep } from './run-steps.ts'

const folder = await mkdtemp(join(tmpdir(), 'quillmar-check-'))
const bus = await startPrivateBus(join(folder, 'keyring'), 'check')
const env = { DBUS_SESSION_BUS_ADDRESS: bus.address }
try {
  await Promise.all([
    runStep('tsc', ['-b']),
    runStep('oxlint', ['--type-aware']),
    runStep('oxfmt', ['--check']),
    runStep('npm', ['run', '--silent', 'build']),
  ])
  await runStep('vitest', ['run'], env)
  await runStep('vitest', ['run', '--config', 'tests/vitest.config.ts'], env)
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
} finally {
  bus.close()
  await rm(folder, { recursive: true, force: true })
}
