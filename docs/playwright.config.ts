/** `npx playwright test --config docs` takes the README's pictures anew. */
import config from '../playwright.config'

export default { ...config, testDir: '.', globalSetup: '../tests/support/build.ts', reporter: 'list' }
