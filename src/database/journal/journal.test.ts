/*
 * Feeds operations to the journal and checks what comes back, either through `readOps` or as text
 * from `documents`. The clock is frozen and the account is set before each test, because file
 * names, times and accounts are compared exactly. `journalAndRead` serves the tests of snapshots,
 * whose expected values follow from the limits in `snapshot.ts`. The last two tests work with the
 * log files directly: one drains a full queue, the other seeds logs in both formats.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { journal } from '.'

let documents: Map<string, string>

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 4, 1, 8) })
  documents = installTestPlatform().documents
  setCachedConfig('loginInfo', { account: 'doctor1' })
  journal.refreshAccountCache()
})
afterEach(async () => {
  // Runs what a test left pending while the clock is still fake, because those timers would no
  // longer fire after the switch to real ones.
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function journalAndRead(data: unknown) {
  journal.appendOp('followUp', 'update', data)
  const [op] = await journal.readOps()
  if (!op) throw new Error('nothing was journaled')
  return op
}

const createFields = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`f${i}`, i]))

it.each([
  {
    what: 'a picture',
    data: { id: 5, photo: 'data:image/png;base64,AAAA' },
    kept: { id: 5, photo: '[Stripped Large Data]' },
  },
  { what: 'a long text', data: { memo: 'x'.repeat(3_001) }, kept: { memo: `${'x'.repeat(3_000)}…` } },
  {
    what: 'a long list',
    data: { list: Array(25).fill(1) },
    kept: { list: [...Array(20).fill(1), '__more:5'] },
  },
  { what: 'a batch', data: [{ id: 1 }, { id: 2 }, { id: 3 }], kept: { batchCount: 3, sample: { id: 1 } } },
  { what: 'an empty record', data: {}, kept: undefined },
  {
    what: 'values that JSON can’t hold',
    data: { at: new Date(0), go: () => 1, none: null },
    kept: { at: '1970-01-01T00:00:00.000Z', none: null, __omitted: ['go'] },
  },
])('stores a reduced snapshot of $what', async ({ data, kept }) => {
  expect((await journalAndRead(data)).snapshotObj).toEqual(kept)
})

it('stores identifiers first if a record has too many fields, and lists the omitted ones', async () => {
  const { recordId, snapshotObj } = await journalAndRead({
    ...createFields(600),
    certNumId: 'C1',
    itemId: '9',
  })
  const { __omitted, ...storedFields } = snapshotObj as Record<string, unknown>
  expect(recordId).toBe('9')
  expect(Object.keys(storedFields).slice(0, 3)).toEqual(['itemId', 'certNumId', 'f0'])
  // Of the budget of 8,000, both identifiers take 69, f0 to f9 take 18 each, f10 to f99 take 19
  // each, and later fields 20 each. This lasts until f401, so the list starts at f402 and ends
  // after 50 keys at f451.
  expect(__omitted).toEqual(
    Array.from({ length: 50 }, (_, i) => `f${Object.keys(storedFields).length - 2 + i}`),
  )
})

it('keeps a whole form except for its pictures, so that a page can open it again', async () => {
  // As JSON, this has over 10,800 characters, more than the 8,000 that other values share. The
  // `data:` in the note is no picture, because a space follows it.
  const form = { ...createFields(1_000), itemId: '1234567890123456789', note: 'say "data: none"' }
  // `sign` has no `data:` prefix, and counts as a picture only because its 72,000 Base64
  // characters exceed 3,000.
  const pictures = { photo: `data:image/png;base64,${'A'.repeat(90_000)}`, sign: 'iVBORw0K'.repeat(9_000) }
  const nested = JSON.stringify({ sign: pictures.photo })
  const op = await journalAndRead({ id: 5, data: JSON.stringify({ ...pictures, nested, ...form }) })
  const { data } = op.snapshotObj as { data: string }
  const placeholder = '[Stripped Large Data]'
  expect(JSON.parse(data)).toEqual({
    photo: placeholder,
    sign: placeholder,
    nested: JSON.stringify({ sign: placeholder }),
    ...form,
  })
  expect(op.degraded).toBe(false)
})

it('omits a form that is too long for its journal entry, instead of truncating it', async () => {
  const form = JSON.stringify(Array(6_000).fill(1))
  // Each form has 12,001 characters and the line has room for 19,475, so only the first one fits.
  // `list` is neither a short value nor a JSON text, and is left out without an entry in
  // `__omitted`.
  const op = await journalAndRead({ id: 5, name: '张三', list: [1], peData: form, lifeData: form })
  expect(op).toMatchObject({ recordId: '5', degraded: true })
  expect(op.snapshotObj).toEqual({ id: 5, name: '张三', peData: form, __omitted: ['lifeData'] })
})

it('writes queued operations in order after a pause, and counts those that a full queue has dropped', async () => {
  journal.pause()
  // Operations on this table aren't journaled. If this one took a place in the queue, 101 would be
  // dropped instead of 100.
  journal.appendOp('audit_log', 'add', { id: 'never' })
  for (let id = 0; id < 600; id++) journal.appendOp('profile', 'add', { id })
  await vi.advanceTimersByTimeAsync(1_000)
  expect(documents.size).toBe(0)
  journal.resume()
  await vi.advanceTimersByTimeAsync(1_000)
  const lines = documents.get('applog/journal-2026-05-01.log')?.trim().split('\n') ?? []
  expect(lines.map((line) => JSON.parse(line)).map(({ dropped, id }) => dropped ?? id)).toEqual([
    100,
    ...Array.from({ length: 500 }, (_, i) => String(i + 100)),
  ])
})

it('reads operations from the journal and the data-operation log, oldest first', async () => {
  const legacyOperation = { table: 'profile', action: 'add', recordId: '7', snapshot: '{"id":7}', ts: 50 }
  // The inner `ts` of 50 takes precedence over the outer 60.
  documents.set(
    'applog/data-op-2026-04-28.log',
    `${JSON.stringify({ tag: 'DATA-OP', ts: 60, extra: legacyOperation })}\n`,
  )
  documents.set('applog/journal-2026-04-27.log', '{"v":1,"tb":"profile","id":"too old"}\n')
  // Only the gap counts. The other lines have an unknown version, break off in the middle, or hold
  // JSON that is no record, and none of them may stop the read.
  documents.set(
    'applog/journal-2026-04-28.log',
    ['{"v":1,"ts":90,"tb":"__gap__","dropped":4}', '{"v":2,"tb":"profile"}', '{"v":1,"tb":"cut', '5'].join(
      '\n',
    ),
  )
  journal.setRestoreMode(true)
  journal.appendOp('followUp', 'delete', { itemId: 8 })
  const ops = await journal.readOps(3)
  journal.setRestoreMode(false)
  expect([...ops]).toEqual([
    {
      table: 'profile',
      action: 'add',
      recordId: '7',
      snapshotObj: { id: 7 },
      ts: 50,
      account: '',
      source: 'user',
      degraded: false,
    },
    {
      table: 'followUp',
      action: 'delete',
      recordId: '8',
      snapshotObj: { itemId: 8 },
      ts: Date.now(),
      account: 'doctor1',
      source: 'restore',
      degraded: false,
    },
  ])
  expect(ops.gaps).toEqual([{ gap: true, dropped: 4, ts: 90 }])
  expect(ops.droppedTotal).toBe(4)
})
