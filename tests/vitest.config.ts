import { defineConfig } from 'vitest/config'
import type { Reporter } from 'vitest/node'

const isSoak = process.env.QUILLMAR_SOAK === '1'

/** The others may still run for hours, and the reasons come at the end. */
const atOnce: Reporter = {
  onTestCaseResult(test) {
    for (const { stack, message } of test.result().errors ?? []) console.error(`${test.fullName}\n${stack ?? message}`)
  },
}

export default defineConfig({
  test: {
    name: 'window',
    root: import.meta.dirname,
    include: [isSoak ? '**/*.soak.ts' : '**/*.test.ts'],
    environment: 'node',
    globalSetup: './support/global-setup.ts',
    // Some start the application several times, which takes long on a busy machine.
    testTimeout: isSoak ? 7_200_000 : 180_000,
    hookTimeout: 60_000,
    reporters: isSoak ? ['default', atOnce] : ['default'],
    // Each test has a window and a service of its own; more at once only make every one of them slow.
    maxWorkers: 5,
    // So they need no modules of their own.
    isolate: false,
  },
})
