import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    reporters: ['default', './scripts/setup/summary.mjs'],
    projects: [
      {
        test: {
          name: 'node',
          include: ['{packages,desktop,main,engine,platform,scripts}/**/*.test.ts'],
          exclude: ['desktop/**/page/**'],
          testTimeout: 20_000,
        },
      },
      {
        // Whole applications, started and used: last and one after the other, because each wants the machine for itself.
        test: {
          name: 'application',
          include: ['tests/**/*.test.ts'],
          fileParallelism: false,
          sequence: { groupOrder: 1 },
          testTimeout: 120_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: 'pages',
          include: ['{bridge,renderer}/**/*.test.{ts,tsx}'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: process.env.RIDAVUZ_BROWSER } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
