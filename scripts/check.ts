/** Every check of the project. */
import { runStep } from './run-steps.ts'

/** Nothing is to be refused for one frame that came late. Whoever works on the tests hears of it at once. */
const tries = process.env.CI ? ['--retry=1'] : []

try {
  await Promise.all([
    runStep('tsc', ['-b']),
    runStep('oxlint', ['--type-aware']),
    runStep('oxfmt', ['--check']),
    runStep('npm', ['run', '--silent', 'build']),
  ])
  // One after the other: each needs the whole machine, and side by side single tests take many times as long.
  await runStep('vitest', ['run', '--project', 'node', ...tries])
  await runStep('vitest', ['run', '--project', 'browser', ...tries])
  await runStep('vitest', ['run', '--config', 'tests/vitest.config.ts', ...tries])
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
