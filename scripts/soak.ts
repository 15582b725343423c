/** The long tests, which `npm test` leaves out. `npm run soak -- durable-sends 10000` runs one, and says how much of it. */
import { runStep } from './run-steps.ts'

const args = process.argv.slice(2)
const isCount = (arg: string) => /^\d+$/.test(arg)
const count = args.find(isCount)

try {
  await runStep('npm', ['run', '--silent', 'build'])
  const names = args.filter((arg) => !isCount(arg))
  await runStep('vitest', ['run', '--config', 'tests/vitest.config.ts', ...names], {
    QUILLMAR_SOAK: '1',
    ...(count && { QUILLMAR_SOAK_COUNT: count }),
  })
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
