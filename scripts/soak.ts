/** The long tests, which `npm test` leaves out. */
import { runStep } from './run-steps.ts'

try {
  await runStep('npm', ['run', '--silent', 'build'])
  await runStep('vitest', ['run', '--config', 'tests/vitest.config.ts', ...process.argv.slice(2)], {
    QUILLMAR_SOAK: '1',
  })
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
