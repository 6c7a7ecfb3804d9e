import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { evaluateHeapGrowth, installLeakProfileProbes } from '.'
import { runLeakCommand } from './canary'
import { getLeakProbeFlags } from './flags'

const MINUTE = 60_000
const loggedLines: Record<string, unknown>[] = []

vi.mock('@/logging/file-logger', async (original) => {
  const logging = await original<typeof import('@/logging/file-logger')>()
  const writeRawLine = (_prefix: string, line: string) => void loggedLines.push(JSON.parse(line))
  return { ...logging, fileLogger: { ...logging.fileLogger, writeRawLine } }
})

let testPlatform: ReturnType<typeof installTestPlatform>
beforeEach(() => {
  vi.useFakeTimers()
  testPlatform = installTestPlatform()
  loggedLines.length = 0
})
afterEach(() => {
  testPlatform.visibility.emit('hide')
  vi.useRealTimers()
})

it('enables only known flags whose stored value is true', () => {
  platform.storage.set('leakflags', { blankHome: true, profileHooks: 'true', other: true })
  expect(getLeakProbeFlags()).toEqual({
    blankHome: true,
    skipIndexInit: false,
    skipTopWindow: false,
    profileHooks: false,
  })
})

it.each([
  ['a growth of 30 MB in less than a minute', 59_999, 130, 0, 100],
  ['a growth of 30 MB in a minute', 60_000, 130, 30, 130],
  ['a drop by 49 MB', 60_000, 51, 0, 100],
  ['a drop by 50 MB', 1_000, 50, 0, 50],
])('returns the growth and the next baseline for %s', (_what, at, usedMB, growthMB, nextBaselineMB) => {
  expect(evaluateHeapGrowth({ at: 0, usedMB: 100 }, { at, usedMB })).toMatchObject({
    growthMB,
    baseline: { usedMB: nextBaselineMB },
  })
})

it.each([
  ['canary inst', { target: 'inst', kb: 256 }],
  ['canary data 99999', { target: 'data', kb: 8_192 }],
  ['canary off 50', { target: 'off', kb: 0 }],
  ['pressure 2', { mode: 'blocks', blocks: 2 }],
  ['churn 1', { churnMB: 1, pieces: 16, sink: 1_048_696 }],
  ['mark before the visit', { text: 'before the visit' }],
  ['toString', undefined],
])('logs the command "%s", and runs it only if it is known', (command, detail) => {
  const result = runLeakCommand(command)
  if (detail) expect(result).toMatchObject(detail)
  else expect(result).toBeUndefined()
  expect(loggedLines).toMatchObject([{ kind: 'canary', cmd: command }])
})

it('logs closed pages and the callers of probed functions, and removes the probes after 20 minutes', () => {
  const { map } = Array.prototype
  const { stringify } = JSON
  installLeakProfileProbes()
  expect(Array.prototype.map).not.toBe(map)
  function fillMemory() {
    return JSON.stringify(['x'.repeat(100_000)])
  }
  fillMemory()
  const page = { key: 1, route: 'list', query: {} }
  platform.events.emit('pageClosed', { instance: {}, page })
  vi.advanceTimersByTime(MINUTE / 2)
  const findLastLine = (kind: string) => loggedLines.findLast((line) => line.kind === kind)
  expect(findLastLine('hooks')).toMatchObject({
    out: { 'json.stringify': { callers: [[expect.stringContaining('fillMemory'), 1]] } },
  })
  expect(findLastLine('census')).toMatchObject({ registeredByTag: { list: 1, 'list data': 1 }, stackLen: 0 })
  vi.advanceTimersByTime(20 * MINUTE)
  expect([Array.prototype.map, JSON.stringify]).toEqual([map, stringify])
  expect(findLastLine('probe')).toBeDefined()
})
