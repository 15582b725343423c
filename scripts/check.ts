/** Every check of the project. */
import { runStep } from './run-steps.ts'

try {
  await Promise.all([
    runStep('tsc', ['-b']),
    runStep('oxlint', ['--type-aware']),
    runStep('oxfmt', ['--check']),
    runStep('npm', ['run', '--silent', 'build']),
  ])
  await runStep('vitest', ['run'])
  await runStep('vitest', ['run', '--config', 'tests/vitest.config.ts'])
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
