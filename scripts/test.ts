/** `npm test`: runs all checks, even if one of them fails. */
import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'

interface CheckResult {
  passed: number
  failed: number
}

const unitReportPath = '.cache/unit-tests.json'
const browserReportPath = '.cache/browser-tests.json'
rmSync(unitReportPath, { force: true })
rmSync(browserReportPath, { force: true })
// Some tools colour their output in any CI, even when it goes into a file.
if (!process.stdout.isTTY) process.env.NO_COLOR = '1'

const checkResults = [
  runCheck('Types', 'vue-tsc --noEmit'),
  runCheck('Lint', 'biome check'),
  runCheck(
    'Unit tests',
    `vitest run --reporter=dot --reporter=json --outputFile.json=${unitReportPath}`,
    () => {
      const report = readJson(unitReportPath)
      return { passed: report.numPassedTests, failed: report.numFailedTests }
    },
  ),
  runCheck('Browser tests', 'playwright test', () => {
    const { expected, flaky, unexpected } = readJson(browserReportPath).stats
    return { passed: expected + flaky, failed: unexpected }
  }),
]
const getTotal = (key: keyof CheckResult) => checkResults.reduce((sum, result) => sum + result[key], 0)
console.log(`\n${getTotal('passed')} passed, ${getTotal('failed')} failed`)
process.exitCode = getTotal('failed') ? 1 : 0

function runCheck(name: string, command: string, readTestCounts?: () => CheckResult): CheckResult {
  console.log(`\n${name}`)
  let result: CheckResult = { passed: 0, failed: 0 }
  try {
    const { status } = spawnSync(command, { shell: true, stdio: 'inherit' })
    if (readTestCounts) result = readTestCounts()
    // A test runner can also fail although no test does, for example if a test file doesn't load.
    if (status !== 0) result.failed ||= 1
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    result.failed ||= 1
  }
  return result
}

function readJson(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'))
}
