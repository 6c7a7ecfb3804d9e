/** `npm test`: every check in turn; one that fails doesn't keep the later ones from telling theirs. */
import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'

interface Count {
  passed: number
  failed: number
}

const unitReport = '.cache/unit-tests.json'
const browserReport = '.cache/browser-tests.json'
rmSync(unitReport, { force: true })
rmSync(browserReport, { force: true })
// Some of the tools colour their output for any CI, even into a file.
if (!process.stdout.isTTY) process.env.NO_COLOR = '1'

const counts = [
  check('Types', 'vue-tsc --noEmit'),
  check('Lint', 'biome check'),
  check('Unit tests', `vitest run --reporter=dot --reporter=json --outputFile.json=${unitReport}`, () => {
    const report = readJson(unitReport)
    return { passed: report.numPassedTests, failed: report.numFailedTests }
  }),
  check('Browser tests', 'playwright test', () => {
    const { expected, flaky, unexpected } = readJson(browserReport).stats
    return { passed: expected + flaky, failed: unexpected }
  }),
]
const total = (key: keyof Count) => counts.reduce((sum, count) => sum + count[key], 0)
console.log(`\n${total('passed')} passed, ${total('failed')} failed`)
process.exitCode = total('failed') ? 1 : 0

function check(name: string, command: string, countTests?: () => Count): Count {
  console.log(`\n${name}`)
  let count: Count = { passed: 0, failed: 0 }
  try {
    const { status } = spawnSync(command, { shell: true, stdio: 'inherit' })
    if (countTests) count = countTests()
    // A runner can also fail beside its tests: on a file that doesn't load, for one.
    if (status !== 0) count.failed ||= 1
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    count.failed ||= 1
  }
  return count
}

function readJson(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'))
}
