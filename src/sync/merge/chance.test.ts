/** Chance plays the doctor, a colleague and the platform. Whatever they do, no change made here is lost. */
import dayjs from 'dayjs'
import { afterEach, expect, it, vi } from 'vitest'
import { generateLocalRowId } from '@/common/row-id'
import { addModel, connect, editModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { chance, serverId } from '../../../sample/data/chance'
import { type RecordKind, recordKinds } from '../download/kinds'
import { prepareSyncDedupe } from './duplicates'
import { type Form, readForm } from './form'
import { mergeSyncRows } from './merge-rows'
import { revertSyncedOrphansToNotUploaded } from './orphans'

/** By hand many more: `SEEDS=2000 npx vitest run src/sync/merge/chance.test.ts`. */
const SEEDS = Number(process.env.SEEDS ?? 5)
const STEPS = 60
const PEOPLE = ['330106195203080016', '33010619610914002X', '330106197011230030']

const BLANKS: Record<string, (certNumId: string, day: string) => Form> = {
  profile: (certNumId) => ({ certNumId }),
  followUp: (certNumId, followupDate) => ({ certNumId, followupDate }),
  commonFollowUp: (certNumId, followupDate) => ({ certNumId, followupDate }),
  personSign: (certNumId, signaTime) => ({ certNumId, signaTime, contractDocId: 'D1' }),
  familyFile: (headCertNum) => ({ headCertNum, familyMemberList: [{ certNumId: headCertNum }] }),
}

/** Whose record it is, and of which day. */
const subjectOf = ({ certNumId, headCertNum, followupDate, signaTime }: Form) =>
  [certNumId ?? headCertNum, followupDate ?? signaTime].join()

const now = () => dayjs().format('YYYY-MM-DD HH:mm:ss')

const listOf = (value: unknown): Form[] => (Array.isArray(value) ? value : [])

interface StoredRow {
  id: number
  uploadStatus: string
  is_deleted: number | null
  data: string
}

async function play(seed: string, { entry, lists, covers }: RecordKind) {
  const { table, headKey, itemId, hasLastTime, hasRevertMark } = entry
  const { toRow } = lists[0]!
  const { pick, happens, int } = chance(seed)
  const records = new Map<string, Form>()
  const received = new Set<string>()
  /** The last note in each row that the platform hasn't answered, by the row's id. */
  const unsent = new Map<number, string>()
  let count = 0

  const allRows = () => sqlModel<StoredRow>(`SELECT * FROM ${table} ORDER BY id`)
  const aliveRows = () =>
    sqlModel<StoredRow>(`SELECT * FROM ${table} WHERE ${notDeletedCondition()} ORDER BY id`)

  const makeForm = () => BLANKS[table]!(pick(PEOPLE), `2026-05-0${int(1, 3)}`)

  /** A note in the form, or for a household sometimes in a contract. */
  function addNote(form: Form, note: string): Form {
    if (!headKey) return { ...form, note }
    const edited = { ...form, infoModStat: '2', handeTime: now() }
    if (happens(0.5)) return { ...edited, note }
    return {
      ...edited,
      contractFormList: [{ signaTime: now(), modStat: '2', note }, ...listOf(form.contractFormList)],
    }
  }

  async function save(row: StoredRow | undefined) {
    const note = `note ${++count}.`
    const form = addNote(row ? readForm(row.data)! : makeForm(), note)
    const { itemId: _, ...columns } = toRow(form, undefined)
    const values = {
      ...columns,
      // Most edits of an uploaded household leave it "已上传".
      uploadStatus: headKey && row ? row.uploadStatus : '未上传',
      ...(hasLastTime && { lastTime: Date.now() }),
      ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }),
    }
    const id = row?.id ?? generateLocalRowId()
    if (row) await editModel(table, 'id = ?', values, [id])
    else await addModel(table, { ...values, id })
    unsent.set(id, note)
  }

  /** The platform keeps one archive for a resident, one household for a head, but any number of visits. */
  function receive(form: Form): Form {
    const isVisit = entry.linkKey?.day
    const known = [...records.values()].find((one) => !isVisit && subjectOf(one) === subjectOf(form))
    const id = String(known?.id ?? form.id ?? serverId(`${seed} ${++count}`))
    const contracts = listOf(form.contractFormList).map((contract) => ({ no: `${++count}`, ...contract }))
    const record = { ...form, id, updateTime: now(), ...(headKey && { contractFormList: contracts }) }
    records.set(id, record)
    for (const [note] of JSON.stringify(record).matchAll(/note \d+\./g)) received.add(note)
    return record
  }

  async function upload(row: StoredRow) {
    const record = receive(readForm(row.data)!)
    if (happens(0.3)) return // The answer gets lost.
    const data = JSON.stringify(headKey ? record : { ...readForm(row.data), id: record.id })
    await editModel(table, 'id = ?', { uploadStatus: '已上传', data, ...(itemId && { itemId: record.id }) }, [
      row.id,
    ])
    unsent.delete(row.id)
  }

  async function remove(row: StoredRow) {
    await softDeleteModel(table, 'id = ?', undefined, [row.id])
    unsent.delete(row.id)
  }

  async function download() {
    const pageSize = int(1, 30)
    for (let start = 0; start < records.size; start += pageSize) {
      const page = [...records.values()].slice(start, start + pageSize)
      await mergeSyncRows(
        entry,
        page.map((record) => toRow(record, undefined)),
      )
    }
    if (covers) await revertSyncedOrphansToNotUploaded(entry, new Set(records.keys()), covers)
    await prepareSyncDedupe(entry)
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
    await connect()
  }

  async function checkDownload() {
    if (happens(0.3)) await downloadKilled()
    await download()
    const rows = (await allRows()).map((row) => ({ ...row, form: readForm(row.data) ?? {} }))
    const alive = rows.filter((row) => row.is_deleted !== 1)
    for (const [id, note] of unsent) {
      const row = alive.find((one) => one.id === id)
      if (row?.data.includes(note)) continue
      // Something newer may take the place of what the platform received, though its answer got lost.
      expect(received.has(note) && row?.uploadStatus !== '未上传', `the change "${note}" is safe`).toBe(true)
      unsent.delete(id)
    }
    for (const record of records.values()) {
      const isOwn = (row: { form: Form }) => subjectOf(row.form) === subjectOf(record)
      const own = alive.filter(isOwn)
      const isChanged = own.some((row) => row.uploadStatus !== '已上传' || unsent.has(row.id))
      // A head's second household is for the doctor to decide about.
      if (isChanged || (headKey && rows.filter(isOwn).length > 1)) continue
      const notes = own.map(({ form }) => form.note)
      expect(notes, 'what the platform has').toContain(record.note)
    }
    const stored = await allRows()
    await download()
    expect(await allRows(), 'after the same download again').toEqual(stored)
  }

  for (let step = 0; step < STEPS; step++) {
    vi.setSystemTime(Date.now() + int(1, 3600) * 1000)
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
      async () => record && happens(0.3) && records.delete(String(record.id)),
      checkDownload,
    ])()
  }
  await checkDownload()
}

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it.each(recordKinds)(
  'keeps every change of $entry.table',
  async (kind) => {
    for (let seed = 1; seed <= SEEDS; seed++) {
      vi.spyOn(console, 'warn').mockReturnValue()
      vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-10T08:00:00') })
      installTestPlatform()
      await prepareDatabase()
      await play(`${kind.entry.table} ${seed}`, kind)
    }
  },
  SEEDS * 10_000,
)
