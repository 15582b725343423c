import { defineConfig } from 'vitest/config'

const isSoak = process.env.QUILLMAR_SOAK === '1'

export default defineConfig({
  test: {
    name: 'window',
    root: import.meta.dirname,
    include: [isSoak ? '**/*.soak.ts' : '**/*.test.ts'],
    environment: 'node',
    globalSetup: './support/global-setup.ts',
    // Some start the application several times, which takes long on a busy machine.
    testTimeout: isSoak ? 3_600_000 : 180_000,
    hookTimeout: 60_000,
    retry: 1,
    // Each file has a window and a service of its own; more at once only make every one of them slow.
    maxWorkers: 3,
  },
})
