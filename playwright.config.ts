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
