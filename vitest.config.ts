import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { iconModules } from './scripts/vite/icon-modules.ts'
import { pageBuild } from './vite.shared.ts'

const chromium = process.env.QUILLMAR_CHROMIUM ?? '/usr/bin/chromium'

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [iconModules],
        test: {
          name: 'node',
          include: ['{src,service,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
          environment: 'node',
          // Starts in half the time of a process.
          pool: 'threads',
          setupFiles: './scripts/vite/patient-tests.ts',
          testTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
      {
        ...pageBuild,
        // Found up front: a package met in the middle of a run would reload every open test.
        optimizeDeps: { entries: ['src/ui/**/*.{ts,tsx}'] },
        test: {
          name: 'browser',
          include: ['src/**/*.browser.test.{ts,tsx}'],
          // Patience costs nothing when all is well, and a busy machine draws slowly.
          testTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: chromium } }),
            instances: [{ browser: 'chromium', viewport: { width: 1280, height: 800 } }],
          },
        },
      },
    ],
  },
})
