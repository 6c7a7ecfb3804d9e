import { defineConfig } from '@playwright/test'
import { findOrInstallChromium } from './scripts/chromium'

// Gives tests, sample server and browser the same date on every machine.
const timezoneId = 'Asia/Shanghai'
process.env.TZ = timezoneId

export default defineConfig({
  testDir: 'tests',
  globalSetup: './tests/support/build.ts',
  outputDir: '.cache/browser-tests',
  reporter: [['dot'], ['json', { outputFile: '.cache/browser-tests.json' }]],
  // Long enough for a busy machine. Most tests take a fraction of it.
  timeout: 60_000,
  expect: { timeout: 15_000 },
  // Chromium itself crashes about once in 2,500 starts. The end of the output lists the tests that passed only at the
  // second try, as "flaky": look into each as if it had failed.
  retries: 1,
  fullyParallel: true,
  workers: '50%',
  forbidOnly: Boolean(process.env.CI),
  use: {
    launchOptions: { executablePath: findOrInstallChromium() },
    viewport: { width: 1180, height: 820 },
    hasTouch: true,
    locale: 'zh-CN',
    timezoneId,
    screenshot: 'only-on-failure',
  },
})
