/**
 * Chance plays two doctors with a tablet each, the office behind the server, and a network that loses answers. Whatever
 * they do, no change is lost, nothing is there twice, and nobody empties what somebody else has entered.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { toServer } from '@/api/server'
import { generateLocalRowId } from '@/common/row-id'
import { toRecords } from '@/common/values'
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { addModel, closeDatabase, editRow, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { restoreFromLogs } from '@/database/recovery'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { restoreWronglyRevertedRowsToUploaded } from '@/database/upkeep/repair'
import { fileLogger } from '@/logging/file-logger'
import { installPlatform, platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { type HouseholdConflicts, resolveFamilyFileMemberShrinkConflicts } from '@/sync/conflicts/resolve'
import { downloadRecordsOfKind } from '@/sync/download/download-kind'
import { type DownloadKind, downloadKinds } from '@/sync/download/kinds'
import { toColumns } from '@/sync/download/to-rows'
import { createKindProgress } from '@/sync/progress'
import { createRandom } from '../../../sample/data/chance'
import type { UploadKindName } from '../kinds'
import { uploadRecords } from '../upload'
import { createServer, type ServedKind } from './server'

/** By hand many more, `SEEDS=500 npx vitest run src/upload/chance`, or a certain one with `FIRST_SEED`. */
const SEEDS = Number(process.env.SEEDS ?? 5)
const FIRST_SEED = Number(process.env.FIRST_SEED ?? 1)
const STEPS = 60

const PEOPLE = ['330106195203080016', '33010619610914002X', '330106197011230030']
/** What doctors write into; the last one holds a picture. */
const FIELDS = ['remark', 'phone', 'weight', 'photo']

interface Played extends ServedKind {
  name: UploadKindName
  /** The column with the person, and that with the day. */
  person: 'certNumId' | 'headCertNum'
  day?: 'followupDate' | 'signaTime'
  /** A list of rows in the record. */
  rows: string
  blank: StoredRecord
}

const visit = { person: 'certNumId', day: 'followupDate' } as const

const PLAYED: Record<string, Played> = {
  profile: {
    ...{ name: 'profile', person: 'certNumId', rows: 'drugs', blank: {} },
    ...{ list: 'basicInfoList', latest: 'basicInfoVO', knownBy: 'certNumId' },
  },
  followUp: {
    ...{ ...visit, name: 'hypertension', rows: 'hyptensFollowUpCurdrugstatList', blank: {} },
    ...{ list: 'followUpList', page: 'hyptensFollowUp', latest: 'hyptensFollowUpVO' },
  },
  commonFollowUp: {
    ...{ ...visit, name: 'general', rows: 'drugs', blank: {}, list: 'dataList', page: 'records' },
  },
  familyFile: {
    ...{ name: 'household', person: 'headCertNum', rows: 'contractFormList', blank: {} },
    ...{ list: 'familyList', knownBy: 'houseNum' },
  },
  personSign: {
    ...{ name: 'contract', person: 'certNumId', day: 'signaTime', rows: 'drugs' },
    ...{ blank: { contractDocId: 'D1' }, list: 'perContractFormList', page: 'pcfList' },
  },
}

interface Row {
  id: number
  itemId: string | number | null
  uploadStatus: string
  serverData: string | null
  data: string
}

/** What a doctor typed and the server hasn't answered yet. */
interface Typed {
  value: unknown
  /** What stood there; of a row, in which list it is. */
  before: unknown
  /** The server has had it, so that somebody else may have changed it since. */
  hasArrived?: boolean
}

const nameOf = ({ drugName, signaTime, certNumId }: StoredRecord) =>
  String(drugName ?? signaTime ?? certNumId)

/** What still waits to be written would be found in the next device's journal. */
async function settleJournal() {
  journal.drainPending()
  await fileLogger.flushAllAndWait()
}

/** A tablet with what is on it, and what its doctor knows. */
async function createTablet(name: string, reply: Parameters<typeof installTestPlatform>[0]) {
  await settleJournal()
  installTestPlatform(reply)
  const services = { ...platform }
  const tablet = {
    name,
    /** By row and field. */
    typed: new Map<number, Map<string, Typed>>(),
    /** The server's records as they were last received or sent. */
    seen: new Map<string, StoredRecord>(),
    hasDeleted: false,
    async use() {
      await settleJournal()
      installPlatform(services)
      invalidateBigDataCache()
    },
  }
  await tablet.use()
  setCachedConfig('sysWebUrl', 'http://server')
  setCachedConfig('loginInfo', { account: name, passwordMd5: 'x' })
  await prepareDatabase()
  return tablet
}

type Tablet = Awaited<ReturnType<typeof createTablet>>

/** What has happened, for whoever has to find out why a play failed. */
const story: string[] = []

async function play(seed: string, download: DownloadKind) {
  const { entry } = download
  const { table, headKey } = entry
  const kind = PLAYED[table]!
  const { person, day, rows: list } = kind
  const luck = createRandom(seed)
  const { pick, happens, int } = luck
  const server = createServer(seed, kind, luck)
  const tablets = [await createTablet('A', server.reply), await createTablet('B', server.reply)]
  let [tablet] = tablets as [Tablet, Tablet]
  /** The row that is under way. */
  let sending = 0
  let count = 0

  const alive = () => sqlModel<Row>(`SELECT * FROM ${table} WHERE ${notDeletedCondition()} ORDER BY id`)
  const formOf = ({ data }: Row): StoredRecord => parseRecord(data) ?? {}
  const placeOf = (form: StoredRecord) => `${form[person]}|${day ? form[day] : ''}`.toUpperCase().slice(0, 29)
  const namesOf = (form: StoredRecord, name: string) => toRecords(form[name]).map(nameOf)
  const lists = headKey ? [list, 'familyMemberList'] : [list]

  const tell = (what: string, about?: unknown) =>
    story.push(`${tablet.name} ${what} ${about === undefined ? '' : JSON.stringify(about)}`.slice(0, 2000))

  function type(id: number, field: string, typed: Typed): void {
    tell(`types into ${id}`, { [field]: typed.value })
    const fields = tablet.typed.get(id) ?? new Map()
    tablet.typed.set(id, fields.set(field, typed))
  }

  async function save(form: StoredRecord, row?: Row, uploadStatus = '未上传'): Promise<number> {
    const id = row?.id ?? generateLocalRowId()
    const { itemId, ...columns } = toColumns(table, form)
    const values = {
      ...columns,
      // Most edits of an uploaded household leave it "已上传".
      uploadStatus: headKey && row && happens(0.7) ? row.uploadStatus : uploadStatus,
      ...(entry.hasLastTime && { lastTime: Date.now() }),
    }
    if (row) await editRow(table, id, values)
    else await addModel(table, { ...values, id, ...(table === 'followUp' && { type: 1 }) })
    return id
  }

  /** Somewhere where this tablet has nothing yet; nothing when it has something everywhere. */
  async function freePlace(): Promise<StoredRecord | undefined> {
    const known = (await alive()).flatMap((row) => [formOf(row), parseRecord(row.serverData) ?? {}])
    const taken = known.map(placeOf)
    const places = PEOPLE.flatMap((who) =>
      ['2026-05-01', '2026-05-02'].map((date) => ({ [person]: who, ...(day && { [day]: date }) })),
    ).filter((place) => !taken.includes(placeOf(place)))
    return places.length ? pick(places) : undefined
  }

  async function create() {
    const place = await freePlace()
    if (!place) return
    const birth = `${tablet.name}${++count}`
    const id = await save({
      ...{ ...kind.blank, ...place, birth, residentName: '王秀英' },
      ...(headKey && {
        houseNum: `H${birth}`,
        familyMemberList: [{ certNumId: place[person] }],
        contractFormList: [],
      }),
    })
    await edit((await alive()).find((row) => row.id === id)!)
  }

  async function edit(row: Row) {
    const form = formOf(row)
    const name = pick(lists)
    const names = namesOf(form, name)
    const note = `note ${++count}`
    if (happens(0.6)) {
      const field = pick(FIELDS)
      const isEmptied = happens(0.25) && form[field]
      const value = isEmptied ? '' : field === 'photo' ? `data:${note}` : note
      type(row.id, field, { value, before: form[field] })
      return save({ ...form, [field]: value }, row)
    }
    // In a household that is new here, a colleague's may have the same people.
    if (names.length && (row.itemId || name === list) && happens(0.3)) {
      const gone = pick(names)
      type(row.id, gone, { value: false, before: name })
      return save({ ...form, [name]: toRecords(form[name]).filter((one) => nameOf(one) !== gone) }, row)
    }
    const added =
      name === 'contractFormList'
        ? { signaTime: `2026-05-10 08:00:${++count}`, modStat: '2', contractItemList: [] }
        : { [name === 'familyMemberList' ? 'certNumId' : 'drugName']: note }
    type(row.id, nameOf(added), { value: true, before: name })
    return save({ ...form, [name]: [added, ...toRecords(form[name])] }, row)
  }

  async function move(row: Row) {
    const place = await freePlace()
    // Of two archives of a person the server keeps one.
    const isTaken = !day && [...server.records.values()].some((one) => placeOf(one) === placeOf(place ?? {}))
    if (!place || isTaken) return
    const form = formOf(row)
    const theirs = parseRecord(row.serverData)
    for (const [field, value] of Object.entries(place)) {
      if (isSameValue(form[field], value)) continue
      // Whoever only goes back to what the server has leaves it to a colleague's correction.
      type(row.id, field, { value, before: form[field], hasArrived: isSameValue(theirs?.[field], value) })
    }
    await save({ ...form, ...place }, row)
  }

  /** Is this still what the doctor typed? */
  function isKept(form: StoredRecord, field: string, { value, before }: Typed): boolean {
    if (typeof value === 'boolean') return namesOf(form, String(before)).includes(field) === value
    // Somebody else may have put something new there.
    return value === '' ? !isSameValue(form[field], before) : isSameValue(form[field], value)
  }

  async function checkTyped() {
    const rows = await alive()
    for (const [id, fields] of tablet.typed) {
      const row = rows.find((one) => one.id === id)
      expect(row, `the record ${id} that was changed here`).toBeDefined()
      for (const [field, typed] of fields) {
        if (!typed.hasArrived && !isKept(formOf(row!), field, typed))
          expect(formOf(row!), `${field} as it was typed`).toMatchObject({ [field]: typed })
      }
    }
  }

  /** What the office has deleted. */
  const lost = new Set<unknown>()
  /** What a colleague has given another person or day before its answer came. */
  const moved = new Set<unknown>()

  /** Nobody overwrites what he has seen and not changed. */
  function checkReceived(form: StoredRecord, known?: StoredRecord): void {
    const own = tablet.typed.get(sending)
    for (const typed of own?.values() ?? []) typed.hasArrived = true
    if (!known) {
      const twin = [...server.records.values()].find(({ birth }) => birth === form.birth)
      if (!lost.has(form.birth) && !moved.has(form.birth))
        expect(twin, 'the same record on the server').toBeUndefined()
      return
    }
    if (placeOf(known) !== placeOf(form) && !String(form.birth).startsWith(tablet.name)) moved.add(form.birth)
    // By the person alone the server takes one archive for another.
    const isNamed = [form.id, form.itemId].includes(known.id)
    const seen = isNamed ? tablet.seen.get(String(known.id)) : undefined
    for (const field of FIELDS) {
      if (!known[field] || own?.has(field) || !isSameValue(seen?.[field], known[field])) continue
      expect(form[field], `${field} on the server`).toEqual(known[field])
    }
    for (const name of lists) {
      const were = namesOf(known, name).filter(
        (one) => !own?.has(one) && namesOf(seen ?? {}, name).includes(one),
      )
      expect(namesOf(form, name), `${name} on the server`).toEqual(expect.arrayContaining(were))
    }
  }
  // The upload would take a failure here for one of the network.
  let fault: unknown
  server.onReceive = (form, known) => {
    try {
      checkReceived(form, known)
    } catch (error) {
      fault ??= error
    }
  }

  async function upload(row: Row) {
    const before = new Map(tablet.typed.get(row.id))
    sending = row.id
    server.network = pick(['works', 'works', 'works', 'loses the answer', 'drops'])
    server.meanwhile = async () => {
      const [now] = (await alive()).filter(({ id }) => id === row.id)
      if (now && happens(0.2)) await edit(now)
    }
    tell(`uploads ${row.id}, the network ${server.network}`, formOf(row))
    const { success, message } = await uploadRecords(kind.name, [row], { silent: true, ask: decide })
    tell(message)
    if (fault) throw fault
    if (!success) return
    const fields = tablet.typed.get(row.id)
    for (const [field, typed] of before) if (fields?.get(field) === typed) fields.delete(field)
    if (!fields?.size) tablet.typed.delete(row.id)
    const [stored] = (await alive()).filter(({ id }) => id === row.id)
    const id = String(stored?.itemId)
    tablet.seen.set(id, server.records.get(id) ?? {})
  }

  /** What is given up by a decision is no longer the doctor's. */
  async function decide(
    questions: Parameters<Parameters<typeof resolveFamilyFileMemberShrinkConflicts>[1]>[0],
  ) {
    const picks = Object.fromEntries(
      questions.map(({ conflictId, choices }) => [conflictId, pick(choices).key]),
    )
    for (const fields of tablet.typed.values())
      for (const [field, { before }] of fields) if (before === 'familyMemberList') fields.delete(field)
    return picks
  }

  async function synchronise(): Promise<HouseholdConflicts> {
    const credentials = { account: tablet.name, password: '', passwordMd5: 'x' }
    const from = toServer({ ...credentials, posturl: 'http://server', tongbType: 0 })
    const progress = createKindProgress(download.title)
    tell('synchronises', server.shown())
    const { conflicts } = await downloadRecordsOfKind(download, from, progress)
    expect(progress.state).toBe('done')
    for (const record of server.shown()) tablet.seen.set(String(record.id), record)
    // These wait for a decision.
    for (const { localRow } of conflicts.shrunk) tablet.seen.delete(String(localRow.itemId))
    await checkTyped()
    for (const row of await alive()) {
      // Somebody else may have said the same.
      const theirs = parseRecord(row.serverData) ?? (row.uploadStatus === '已上传' ? formOf(row) : undefined)
      for (const [field, typed] of tablet.typed.get(row.id) ?? [])
        if (theirs && isKept(theirs, field, typed)) typed.hasArrived = true
    }
    return conflicts
  }

  async function synchroniseAndDecide() {
    for (let round = 1; ; round++) {
      const conflicts = await synchronise()
      if (!conflicts.duplicate.length && !conflicts.shrunk.length) break
      // One answer may lead to another question, but not for ever.
      expect(round, 'rounds of questions').toBeLessThan(4)
      await resolveFamilyFileMemberShrinkConflicts(conflicts, decide)
      const left = (await alive()).map(({ id }) => id)
      for (const id of tablet.typed.keys()) if (!left.includes(id)) tablet.typed.delete(id)
    }
  }

  async function checkDownload() {
    await synchroniseAndDecide()
    const rows = await alive()
    for (const record of server.shown()) {
      const own = rows.filter(({ itemId }) => String(itemId) === record.id)
      // A doctor may want a second archive, which the server then has in place of the first.
      if (kind.name === 'profile' && own.length > 1) continue
      expect(own.map(formOf), 'rows of one record').toHaveLength(1)
      const form = formOf(own[0]!)
      const typed = tablet.typed.get(own[0]!.id)
      for (const field of FIELDS) {
        if (typed?.has(field) || field === 'photo') continue
        if (!isSameValue(form[field], record[field]))
          expect(form, `${field} of the server`).toMatchObject(record)
      }
    }
    const stored = await sqlModel(`SELECT * FROM ${table} ORDER BY id`)
    await synchronise()
    expect(await sqlModel(`SELECT * FROM ${table} ORDER BY id`), 'after the same download again').toEqual(
      stored,
    )
  }

  async function restart() {
    tell('starts again')
    await prepareDatabase()
    await restoreWronglyRevertedRowsToUploaded()
  }

  /** The application ends at any moment; the next start undoes what was under way. */
  async function synchroniseKilled() {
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
    await synchronise().catch(() => {})
    Object.assign(sqlite, { query, run, runMany })
    await restart()
  }

  async function remove({ id, itemId }: Row) {
    await softDeleteModel(table, 'id = ?', undefined, [id])
    tablet.typed.delete(id)
    tablet.hasDeleted = true
    // What is entered in its place may replace it.
    tablet.seen.delete(String(itemId))
    tell(`deletes ${id}`)
  }

  /** A record is deleted, comes back under another identifier, or its head gets a second household. */
  function workInOffice({ id, birth, ...record }: StoredRecord) {
    const isSecond = headKey && happens(0.3)
    if (isSecond) return server.keep({ ...record, birth: `O${++count}`, houseNum: `H${count}` })
    server.records.delete(String(id))
    lost.add(birth)
    if (headKey && happens(0.5)) server.keep({ ...record, birth })
  }

  /** An earlier version forgot what the server calls a record, or kept it only inside the form. */
  async function storeAsBefore(who: string) {
    const place = { [person]: who, ...(day && { [day]: '2026-04-30' }) }
    const { id, ...form } = server.keep({
      ...kind.blank,
      ...place,
      birth: `O${++count}`,
      houseNum: `H${count}`,
    })
    await save(happens(0.5) ? { ...form, id } : form, undefined, '已上传')
  }

  story.length = 0
  await tablet.use()
  for (const who of PEOPLE) if (happens(0.3)) await storeAsBefore(who)
  await checkDownload()
  for (let step = 0; step < STEPS; step++) {
    // A clock may be set back.
    vi.setSystemTime(Date.now() + (happens(0.9) ? int(1, 3600) : -int(1, 86_400)) * 1000)
    if (happens(0.3)) {
      tablet = pick(tablets)
      await tablet.use()
    }
    const rows = await alive()
    const row = rows.length ? pick(rows) : undefined
    const record = server.records.size ? pick([...server.records.values()]) : undefined
    await pick([
      create,
      async () => row && edit(row),
      async () => row && edit(row),
      async () => row && upload(row),
      async () => row && upload(row),
      async () => row && happens(0.3) && move(row),
      async () => row && happens(0.2) && remove(row),
      async () => record && happens(0.2) && workInOffice(record),
      restart,
      synchroniseKilled,
      checkDownload,
    ])()
    await checkTyped()
  }
  for (tablet of tablets) {
    await tablet.use()
    await checkDownload()
    const { results } = await restoreFromLogs()
    const found = results.filter(({ status }) => status === 'inserted' || status === 'incomplete')
    // A deleted record may come back when a clean-up has removed what was left of it.
    if (!tablet.hasDeleted) expect(found, 'what the journal takes for lost').toEqual([])
    await closeDatabase()
  }
}

afterEach(async () => {
  await settleJournal()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it.each(downloadKinds)(
  'keeps every change of $entry.table',
  async (kind) => {
    for (let seed = FIRST_SEED; seed < FIRST_SEED + SEEDS; seed++) {
      vi.spyOn(console, 'warn').mockReturnValue()
      vi.spyOn(console, 'error').mockReturnValue()
      vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-10T08:00:00') })
      setActivePinia(createPinia())
      await play(`${kind.entry.table} ${seed}`, kind).catch((error) => {
        throw new Error(`seed ${seed}\n${story.slice(-60).join('\n')}`, { cause: error })
      })
    }
  },
  SEEDS * 10_000,
)
