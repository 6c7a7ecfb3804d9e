/*
 * Checks which lines `fileLogger` writes to the files in `applog/`, by reading them from the
 * documents of the test platform. The clock is fake and starts at the same moment in each test, so
 * file names and timestamps are predictable, and delayed writes wait until a test advances the
 * time or flushes. `fileLogger` and `logGovernor` are shared by all tests, so their switches and
 * budget are set again before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { fileLogger } from './file-logger'
import { logGovernor } from './governor'

let documents: Map<string, string>

beforeEach(() => {
  // Months count from 0, so 4 is May. The 50 milliseconds appear as ".50" in the expected `t`,
  // without a leading zero.
  vi.useFakeTimers({ now: new Date(2026, 4, 1, 8, 5, 9, 50) })
  documents = installTestPlatform().documents
  logGovernor.resetRepeats()
  logGovernor.configure({ diagPerSec: 60 })
  fileLogger.setLevel()
  fileLogger.setEnabled(true)
  fileLogger.setDataOpEnabled(true)
})
afterEach(async () => {
  // Runs what is still waiting while the timers are fake, so that a write left over from one test
  // can't end up in the next.
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const readLogFile = (name: string) => documents.get(`applog/${name}`)

it('writes a single line after half a second, but fifty lines immediately, in one batch', async () => {
  const append = vi.spyOn(platform.files, 'append')
  fileLogger.writeRawLine('journal-', 'first')
  await vi.advanceTimersByTimeAsync(499)
  expect(append).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(readLogFile('journal-2026-05-01.log')).toBe('first\n')
  for (let i = 0; i < 50; i++) fileLogger.writeRawLine('journal-', 'x')
  await vi.advanceTimersByTimeAsync(0)
  // One call for the single line and one for all fifty together.
  expect(append).toHaveBeenCalledTimes(2)
})

it.each([
  { when: 'everything is switched on', set: () => {}, written: ['app-', 'data-op-', 'journal-', 'jsheap-'] },
  {
    when: 'only errors are logged',
    set: () => fileLogger.setLevel('error'),
    written: ['data-op-', 'journal-', 'jsheap-'],
  },
  {
    when: 'general logging is off',
    set: () => fileLogger.setEnabled(false),
    written: ['data-op-', 'journal-', 'jsheap-'],
  },
  {
    when: 'data-operation logging is off',
    set: () => fileLogger.setDataOpEnabled(false),
    written: ['app-', 'journal-', 'jsheap-'],
  },
  {
    when: 'too many lines were logged within a second',
    // Even with no budget the journal is written, whereas the other three kinds of line are
    // dropped.
    set: () => logGovernor.configure({ diagPerSec: 0 }),
    written: ['journal-'],
  },
])('writes $written if $when', async ({ set, written }) => {
  logGovernor.isSurvivalMode() // refills the budget
  set()
  fileLogger.warn('TAG', 'text')
  fileLogger.dataOpInfo('OP', 'text')
  fileLogger.writeRawLine('jsheap-', '{}')
  fileLogger.writeRawLine('journal-', '{}')
  await fileLogger.flushAllAndWait()
  // The names are sorted, so `written` must list its prefixes alphabetically in every case.
  expect([...documents.keys()].sort()).toEqual(written.map((prefix) => `applog/${prefix}2026-05-01.log`))
})

/**
 * `JSON.stringify` throws on an object that contains itself. The line must still be written, with
 * placeholders for both message and extra.
 */
const circularRecord: Record<string, unknown> = {}
circularRecord.itself = circularRecord

it.each([
  { message: '完成', extra: { rows: 3 }, line: { msg: '完成', extra: { rows: 3 } } },
  { message: { code: 7 }, extra: undefined, line: { msg: '{"code":7}' } },
  { message: 'x'.repeat(71_000), extra: undefined, line: { msg: 'x'.repeat(30_000) } },
  {
    message: 'long',
    extra: { text: 'x'.repeat(71_000), rows: 3 },
    line: { msg: 'long', extra: { text: 'x'.repeat(30_000), rows: 3 } },
  },
  {
    message: 'x',
    extra: circularRecord,
    line: { msg: '[Unserializable]', extra: '[Unserializable log payload]' },
  },
  { message: 'login', extra: { passwordMd5: 'abc' }, line: { msg: 'login', extra: { passwordMd5: '***' } } },
])('serializes, shortens and masks a log line: $message, $extra', async ({ message, extra, line }) => {
  fileLogger.info('TAG', message, extra)
  await fileLogger.flushAllAndWait()
  // Flushing doesn't advance the fake clock, so `Date.now()` is still the time at which the line
  // was logged.
  expect(JSON.parse(readLogFile('app-2026-05-01.log') ?? '')).toEqual({
    t: '2026-05-01 08:05:09.50',
    ts: Date.now(),
    l: 'INFO',
    tag: 'TAG',
    ...line,
  })
})

it('truncates oversized batches of log lines, but splits those of the journal', async () => {
  // Each character takes three bytes in UTF-8, so a line has 60,002 bytes, or 60,003 with its line
  // break. Four lines (240,012 bytes) fit into 262,144, five (300,015) don't. The quotes make it
  // valid JSON and show whether its end is missing.
  const line = `"${'病'.repeat(20_000)}"`
  for (let i = 0; i < 6; i++) {
    fileLogger.writeRawLine('jsheap-', line)
    fileLogger.writeRawLine('journal-', line)
  }
  const append = vi.spyOn(platform.files, 'append')
  await fileLogger.flushAllAndWait()
  expect(readLogFile('journal-2026-05-01.log')).toBe(`${line}\n`.repeat(6))
  // The 200 bytes leave room for the notice that follows a truncated batch.
  for (const [, text] of append.mock.calls) expect(Buffer.byteLength(text)).toBeLessThan(262_144 + 200)
  const heapLines = readLogFile('jsheap-2026-05-01.log')?.split('\n') ?? []
  expect(heapLines.slice(0, 4)).toEqual(Array(4).fill(line))
  // The fifth line is cut: its closing quote is gone, but no character is broken in half.
  expect(heapLines[4]).toMatch(/^"病+$/)
  expect(JSON.parse(heapLines[5] ?? '')).toMatchObject({
    tag: 'FileLogger',
    msg: '[本批次日志超过 262144 字节已截断]',
  })
})

it('starts a new file when one is full, and keeps the four before it', async () => {
  for (const name of ['', '.1', '.2', '.3', '.4']) {
    // With "new line" and its line break, nine bytes, the file would reach 1,048,579 bytes, just
    // over 1 MiB (1,048,576).
    documents.set(`applog/journal-2026-05-01${name}.log`, `old${name}`.padEnd(1_048_570))
  }
  documents.set('applog/journal-2026-04-20.log', 'too early')
  documents.set('applog/journal-2026-04-30.log', 'yesterday')
  fileLogger.writeRawLine('journal-', 'new line')
  // Nothing is flushed before this, so `readLogs` itself has to include the waiting line. Seven
  // days leave out the file of 20 April. Earlier days come first, but within a day the current
  // file precedes the older numbered ones, and "old.4" is gone.
  const texts = (await fileLogger.readLogs(7, 'journal-')).split('\n').filter(Boolean)
  expect(texts.map((text) => text.trim())).toEqual([
    'yesterday',
    'new line',
    'old',
    'old.1',
    'old.2',
    'old.3',
  ])
})

it('appends to a full log file if the device has no space to start a new one', async () => {
  for (const name of ['', '.1'])
    documents.set(`applog/journal-2026-05-01${name}.log`, 'old'.padEnd(1_048_570))
  // Only the first move fails. Both files must keep their old text, and the new line must not be
  // lost.
  vi.spyOn(platform.files, 'move').mockRejectedValueOnce(new Error('full'))
  fileLogger.writeRawLine('journal-', 'new line')
  await fileLogger.flushAllAndWait()
  expect(readLogFile('journal-2026-05-01.1.log')).toContain('old')
  expect(readLogFile('journal-2026-05-01.log')).toMatch(/^old +new line/)
})

it('queues at most twelve batches while a write hangs, and gives up that write after five seconds', async () => {
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  // The first write never settles, while later ones reach the test platform as usual.
  vi.spyOn(platform.files, 'append').mockReturnValueOnce(new Promise(() => {}))
  // Creates thirteen batches of fifty lines, and each line holds the number of its batch, 0 to 12.
  for (let i = 0; i < 13 * 50; i++) fileLogger.writeRawLine('journal-', String(Math.floor(i / 50)))
  expect(fileLogger.getLoggerStats()).toMatchObject({ droppedBatches: 1, queueDepth: { 'journal-': 12 } })
  await vi.advanceTimersByTimeAsync(5_000)
  // Batch 0 hangs and is given up, but counts towards the twelve until then. Batch 12 therefore
  // finds the queue full and is dropped, which leaves 1 to 11 in the file.
  expect(new Set(readLogFile('journal-2026-05-01.log')?.trim().split('\n'))).toEqual(
    new Set(Array.from({ length: 11 }, (_, batch) => String(batch + 1))),
  )
  expect(consoleError).toHaveBeenCalledOnce()
})

it('deletes files older than thirty days at the start, and diagnostic logs on request', async () => {
  // The order matters, because the checks below cut this list with `slice`. The first two files
  // are deleted at the start, the next two by the purge, and the last two stay. Thirty days before
  // 1 May is 1 April, so files of that day are still kept.
  const names = [
    'app-2026-03-31.log',
    'journal-2026-03-31.2.log',
    'app-2026-04-01.log',
    'data-op-2026-04-30.log',
    'journal-2026-04-01.log',
    'notes.txt',
  ]
  for (const name of names) documents.set(`applog/${name}`, 'x')
  await fileLogger.init()
  expect([...documents.keys()]).toEqual(names.slice(2).map((name) => `applog/${name}`))
  await fileLogger.purgeDiagnosticLogs()
  expect([...documents.keys()]).toEqual(names.slice(4).map((name) => `applog/${name}`))
})

it('exports today’s file, and fails if there is none', async () => {
  await expect(fileLogger.exportLogs()).rejects.toThrow('今日暂无日志文件')
  documents.set('applog/app-2026-05-01.log', 'x')
  expect(await fileLogger.exportLogs()).toBe(`app-log-app-2026-05-01-${Date.now()}.log`)
})
