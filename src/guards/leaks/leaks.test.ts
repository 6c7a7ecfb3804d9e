import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { installLeakProfileProbes, judgeGrowth } from '.'
import { runLeakCommand } from './canary'
import { getLeakProbeFlags } from './flags'

const MINUTE = 60_000
const lines: Record<string, unknown>[] = []

vi.mock('@/logging/file-logger', async (original) => {
  const logging = await original<typeof import('@/logging/file-logger')>()
  const writeRawLine = (_prefix: string, line: string) => void lines.push(JSON.parse(line))
  return { ...logging, fileLogger: { ...logging.fileLogger, writeRawLine } }
})

let device: ReturnType<typeof installTestPlatform>
beforeEach(() => {
  vi.useFakeTimers()
  device = installTestPlatform()
  lines.length = 0
})
afterEach(() => {
  device.visibility.emit('hide')
  vi.useRealTimers()
})

it('takes a flag only for what it is', () => {
  platform.storage.set('leakflags', { blankHome: true, profileHooks: 'true', other: true })
  expect(getLeakProbeFlags()).toEqual({
    blankHome: true,
    skipIndexInit: false,
    skipTopWindow: false,
    profileHooks: false,
  })
})

it.each([
  ['30 MB within a minute', 59_999, 130, 0, 100],
  ['30 MB in a minute', 60_000, 130, 30, 130],
  ['a little relief', 60_000, 51, 0, 100],
  ['50 MB given back', 1_000, 50, 0, 50],
])('judges %s', (_what, at, usedMB, growthMB, next) => {
  expect(judgeGrowth({ at: 0, usedMB: 100 }, { at, usedMB })).toMatchObject({
    growthMB,
    baseline: { usedMB: next },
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
])('obeys "%s"', (command, detail) => {
  const answer = runLeakCommand(command)
  if (detail) expect(answer).toMatchObject(detail)
  else expect(answer).toBeUndefined()
  expect(lines).toMatchObject([{ kind: 'canary', cmd: command }])
})

it('counts who fills the memory, follows closed pages, and leaves everything as it was after twenty minutes', () => {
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
  const last = (kind: string) => lines.findLast((line) => line.kind === kind)
  expect(last('hooks')).toMatchObject({
    out: { 'json.stringify': { callers: [[expect.stringContaining('fillMemory'), 1]] } },
  })
  expect(last('census')).toMatchObject({ registeredByTag: { list: 1, 'list data': 1 }, stackLen: 0 })
  vi.advanceTimersByTime(20 * MINUTE)
  expect([Array.prototype.map, JSON.stringify]).toEqual([map, stringify])
  expect(last('probe')).toBeDefined()
})
