/** Chance plays the doctor, a colleague and the server. Whatever they do, no change made here is lost. */
import dayjs from 'dayjs'
import { afterEach, expect, it, vi } from 'vitest'
import { generateLocalRowId } from '@/common/row-id'
import { inBatches } from '@/database/batches'
import { addModel, close, editModel, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { restoreFromLogs } from '@/database/recovery'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { restoreWronglyRevertedRowsToUploaded } from '@/database/upkeep/repair'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { readRecord, type StoredRecord } from '@/records/stored'
import { chance, serverId } from '../../../sample/data/chance'
import { type HouseholdConflicts, resolveFamilyFileMemberShrinkConflicts } from '../conflicts/resolve'
import { type DownloadKind, downloadKinds } from '../download/kinds'
import { prepareSyncDedupe } from './duplicates'
import { mergeSyncRows } from './merge-rows'
import { revertSyncedOrphansToNotUploaded } from './orphans'
import { watchRecords } from './seen'
import type { ServerRow } from './types'

/** By hand many more, `SEEDS=2000 npx vitest run src/sync/merge/chance.test.ts`, or a certain one with `FIRST_SEED`. */
const SEEDS = Number(process.env.SEEDS ?? 5)
const FIRST_SEED = Number(process.env.FIRST_SEED ?? 1)
const STEPS = 60
const PEOPLE = ['330106195203080016', '33010619610914002X', '330106197011230030']

const BLANKS: Record<string, (certNumId: string, day: string) => StoredRecord> = {
  profile: (certNumId) => ({ certNumId }),
  followUp: (certNumId, followupDate) => ({ certNumId, followupDate }),
  commonFollowUp: (certNumId, followupDate) => ({ certNumId, followupDate }),
  personSign: (certNumId, signaTime) => ({ certNumId, signaTime, contractDocId: 'D1' }),
  familyFile: (headCertNum) => ({ headCertNum, familyMemberList: [{ certNumId: headCertNum }] }),
}

/** Whose record it is, and of which day. */
const subjectOf = ({ certNumId, headCertNum, followupDate, signaTime }: StoredRecord) =>
  [certNumId ?? headCertNum, followupDate ?? signaTime].join().toUpperCase()

const now = () => dayjs().format('YYYY-MM-DD HH:mm:ss')

const listOf = (value: unknown): StoredRecord[] => (Array.isArray(value) ? value : [])

interface StoredRow {
  id: number
  itemId?: unknown
  uploadStatus: string
  is_deleted: number | null
  data: string
}

/** Keeps one archive for a resident, but any number of visits, and sometimes several households of a head. */
function createServer(seed: string, { linkKey, headKey }: DownloadKind['entry']) {
  const records = new Map<string, StoredRecord>()
  /** Every note that ever arrived. */
  const received = new Set<string>()
  let count = 0

  function receive(form: StoredRecord, isSecond = false): StoredRecord {
    const isOther = linkKey?.day || isSecond
    const known =
      records.get(String(form.id)) ??
      [...records.values()].find((one) => !isOther && subjectOf(one) === subjectOf(form))
    const id = String(form.id ?? known?.id ?? serverId(`${seed} ${++count}`))
    if (known) records.delete(String(known.id))
    const contracts = listOf(form.contractFormList).map((contract) => ({ no: `${++count}`, ...contract }))
    const record = { ...form, id, updateTime: now(), ...(headKey && { contractFormList: contracts }) }
    records.set(id, record)
    for (const [note] of JSON.stringify(record).matchAll(/note \d+\./g)) received.add(note)
    return record
  }

  return {
    records,
    received,
    receive,
    /** The head has moved, and the server keeps the household that he left. */
    addSecond(form: StoredRecord) {
      receive({ ...form, id: serverId(`${seed} second ${++count}`) }, true)
    },
    /** The same record gets another identifier. */
    recreate({ id, ...form }: StoredRecord) {
      records.delete(String(id))
      receive(form)
    },
    /** What it returns has no pictures, and ID numbers in its own spelling. */
    answers: () =>
      [...records.values()].map(({ photo, ...record }) => ({
        ...record,
        ...(record.certNumId ? { certNumId: String(record.certNumId).toLowerCase() } : {}),
      })),
  }
}

async function play(seed: string, { entry, lists, covers }: DownloadKind) {
  const { table, headKey, itemId, hasLastTime, hasRevertMark } = entry
  const { toRow } = lists[0]!
  const { pick, happens, int } = chance(seed)
  const { records, received, receive, addSecond, recreate, answers } = createServer(seed, entry)
  /** The last note in each row that the server hasn't answered, by the row's id. */
  const unsent = new Map<number, string>()
  /** The last picture in each row, by the row's id. */
  const pictures = new Map<number, unknown>()
  let count = 0

  const allRows = () => sqlModel<StoredRow>(`SELECT * FROM ${table} ORDER BY id`)
  const aliveRows = () =>
    sqlModel<StoredRow>(`SELECT * FROM ${table} WHERE ${notDeletedCondition()} ORDER BY id`)

  const makeForm = () => BLANKS[table]!(pick(PEOPLE), `2026-05-0${int(1, 3)}`)

  /** A note in the form or on a picture, or for a household sometimes in a contract. */
  function addNote(form: StoredRecord, note: string): StoredRecord {
    if (!headKey) return happens(0.3) ? { ...form, photo: `data:image/png;${note}` } : { ...form, note }
    const edited = { ...form, infoModStat: '2', handeTime: now() }
    if (happens(0.5)) return { ...edited, note }
    return {
      ...edited,
      contractFormList: [{ signaTime: now(), modStat: '2', note }, ...listOf(form.contractFormList)],
    }
  }

  /** People come and go, and sometimes another one is the head. */
  function moveMembers(form: StoredRecord): StoredRecord {
    const members = PEOPLE.filter(() => happens(0.6)).map((certNumId) => ({ certNumId }))
    return { ...form, familyMemberList: members, ...(happens(0.4) && { headCertNum: pick(PEOPLE) }) }
  }

  async function save(row: StoredRow | undefined) {
    const note = `note ${++count}.`
    const hasMoved = headKey && row && happens(0.3)
    const known = row ? readRecord(row.data)! : makeForm()
    const form = addNote(hasMoved ? moveMembers(known) : known, note)
    const { itemId: _, ...columns } = toRow(form, undefined)
    const values = {
      ...columns,
      ...(headKey && { itemId: form.id }),
      // Most edits of an uploaded household leave it "已上传".
      uploadStatus: headKey && row && !hasMoved ? row.uploadStatus : '未上传',
      ...(hasLastTime && { lastTime: Date.now() }),
      ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }),
    }
    const id = row?.id ?? generateLocalRowId()
    if (row) await editModel(table, 'id = ?', values, [id])
    else await addModel(table, { ...values, id })
    unsent.set(id, note)
    pictures.set(id, form.photo)
  }

  async function upload(row: StoredRow) {
    const record = receive(readRecord(row.data)!)
    if (happens(0.3)) return // The answer gets lost.
    const data = JSON.stringify(headKey ? record : { ...readRecord(row.data), id: record.id })
    await editModel(table, 'id = ?', { uploadStatus: '已上传', data, serverData: null, itemId: record.id }, [
      row.id,
    ])
    unsent.delete(row.id)
  }

  async function remove(row: StoredRow) {
    await softDeleteModel(table, 'id = ?', undefined, [row.id])
    unsent.delete(row.id)
  }

  async function download(): Promise<HouseholdConflicts> {
    const shrunk: HouseholdConflicts['shrunk'] = []
    const open: ServerRow[] = []
    const seen = watchRecords(entry)
    async function merge(page: ServerRow[]) {
      const merged = await mergeSyncRows(entry, page, seen.isGone)
      shrunk.push(...merged.memberShrinkConflicts)
      open.push(...merged.open)
    }
    const rows = answers().map((record) => toRow(record, undefined))
    for await (const page of inBatches(rows, int(1, 30))) {
      seen.add(page)
      await merge(page)
    }
    seen.end(true)
    await merge(open.splice(0))
    if (covers) await revertSyncedOrphansToNotUploaded(entry, seen.ids, covers)
    return { shrunk, duplicate: await prepareSyncDedupe(entry, seen.isGone) }
  }

  /** The doctor says which households stay. What was in the others is given up. Answers whether there was a question. */
  async function decide(conflicts: HouseholdConflicts) {
    await resolveFamilyFileMemberShrinkConflicts(conflicts, async (questions) =>
      Object.fromEntries(questions.map(({ conflictId, choices }) => [conflictId, pick(choices).key])),
    )
    const alive = (await aliveRows()).map(({ id }) => id)
    for (const { memberRows } of conflicts.duplicate) {
      for (const { id } of memberRows) if (!alive.includes(id)) unsent.delete(id)
    }
    return conflicts.duplicate.length + conflicts.shrunk.length > 0
  }

  async function restart() {
    await prepareDatabase()
    await restoreWronglyRevertedRowsToUploaded()
  }

  /** The application ends at any moment; the next start undoes what was under way. */
  async function downloadKilled() {
    const { sqlite } = platform
    const { query, run, runMany } = sqlite
    let left = int(0, 40)
    const mortal = <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) => {
      return async (...args: Args) => {
        if (left-- <= 0) throw new Error('killed')
        return call(...args)
      }
    }
    Object.assign(sqlite, { query: mortal(query), run: mortal(run), runMany: mortal(runMany) })
    await download().catch(() => {})
    Object.assign(sqlite, { query, run, runMany })
    await restart()
  }

  async function checkChanges() {
    const alive = await aliveRows()
    for (const { id, data } of alive) {
      if (pictures.get(id)) expect(readRecord(data)?.photo, 'the picture of a visit').toBe(pictures.get(id))
    }
    for (const [id, note] of unsent) {
      const row = alive.find((one) => one.id === id)
      const isWaiting = headKey || row?.uploadStatus !== '已上传'
      if (row?.data.includes(note) && (isWaiting || received.has(note))) continue
      // Something newer may take the place of what the server received, though its answer got lost.
      expect(received.has(note) && row?.uploadStatus !== '未上传', `the change "${note}" is safe`).toBe(true)
      unsent.delete(id)
    }
  }

  async function checkDownload() {
    if (happens(0.3)) await downloadKilled()
    // One answer may lead to another question, but not for ever.
    for (let round = 1; await decide(await download()); round++) {
      expect(round, 'rounds of questions').toBeLessThan(4)
    }
    await checkChanges()
    const rows = (await allRows()).map((row) => ({ ...row, form: readRecord(row.data) ?? {} }))
    const alive = rows.filter((row) => row.is_deleted !== 1)
    const idOf = ({ itemId, form }: (typeof alive)[number]) => String(itemId || form.id || '')
    const copies = alive.filter(
      (row) =>
        row.uploadStatus === '已上传' &&
        idOf(row) &&
        alive.some((other) => other !== row && idOf(other) === idOf(row)),
    )
    expect(copies, 'records that are there twice').toEqual([])
    for (const record of records.values()) {
      const isOwn = (row: (typeof rows)[number]) =>
        idOf(row) === record.id || subjectOf(row.form) === subjectOf(record)
      const own = alive.filter(isOwn)
      const isChanged = own.some((row) => row.uploadStatus !== '已上传' || unsent.has(row.id))
      // A head's second household is for the doctor to decide about.
      if (isChanged || (headKey && rows.filter(isOwn).length > 1)) continue
      const notes = own.map(({ form }) => form.note)
      if (record.note) expect(notes, 'what the server has').toContain(record.note)
    }
    const stored = await allRows()
    await download()
    expect(await allRows(), 'after the same download again').toEqual(stored)
  }

  /** An earlier version forgot what the server calls a record, or kept it only inside the form. */
  async function storeAsBefore(certNumId: string) {
    const { id, ...form } = receive(BLANKS[table]!(certNumId, '2026-04-30'))
    const data = happens(0.5) ? { ...form, id } : form
    await addModel(table, { ...toRow(data, undefined), ...(itemId && { itemId: pick([null, '']) }) })
  }

  for (const certNumId of PEOPLE) if (happens(0.5)) await storeAsBefore(certNumId)
  await checkDownload()
  for (let step = 0; step < STEPS; step++) {
    // A clock may be set back, though households need it to tell an edit from an answer.
    const passed = happens(0.9) || headKey ? int(1, 3600) : -int(1, 86_400)
    vi.setSystemTime(Date.now() + passed * 1000)
    const rows = await aliveRows()
    const row = rows.length && happens(0.8) ? pick(rows) : undefined
    const record = records.size && happens(0.7) ? pick([...records.values()]) : undefined
    const colleague = `colleague ${step}`
    await pick([
      () => save(row),
      () => save(row),
      async () => row && upload(row),
      async () => row && upload(row),
      async () => row && happens(0.3) && remove(row),
      async () => void receive(addNote(record ?? makeForm(), colleague)),
      async () => record && headKey && happens(0.3) && void receive(moveMembers(record)),
      async () => record && happens(0.3) && records.delete(String(record.id)),
      async () => record && headKey && happens(0.3) && recreate(record),
      async () => headKey && happens(0.3) && addSecond(addNote(makeForm(), colleague)),
      restart,
      checkDownload,
    ])()
    await checkChanges()
  }
  await checkDownload()
  // A deleted record may come back when an earlier clean-up has removed a copy of it.
  const hasDeleted = (await allRows()).some((row) => row.is_deleted === 1)
  const { results } = await restoreFromLogs()
  const found = results.filter(({ status }) => status === 'inserted' || status === 'incomplete')
  if (!hasDeleted) expect(found, 'what the journal takes for lost').toEqual([])
}

afterEach(async () => {
  // What still waits to be written would be found in the next test's journal.
  journal.drainPending()
  await fileLogger.flushAllAndWait()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it.each(downloadKinds)(
  'keeps every change of $entry.table',
  async (kind) => {
    for (let seed = FIRST_SEED; seed < FIRST_SEED + SEEDS; seed++) {
      vi.spyOn(console, 'warn').mockReturnValue()
      vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-10T08:00:00') })
      installTestPlatform()
      await prepareDatabase()
      await play(`${kind.entry.table} ${seed}`, kind).catch((error) => {
        throw new Error(`seed ${seed}`, { cause: error })
      })
      await fileLogger.flushAllAndWait()
      await close()
    }
  },
  SEEDS * 10_000,
)
