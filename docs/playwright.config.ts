/** Takes the pictures of the README anew: `npx playwright test --config docs` */
import config from '../playwright.config'

export default {
  ...config,
  testDir: '.',
  outputDir: '../.cache/pictures',
  globalSetup: '../tests/support/build.ts',
  reporter: 'list',
}
