/**
 * Randomized test: two doctors with a tablet each, an office that changes records on the server, and a network that
 * loses replies. No change may be lost, no record duplicated, and no value overwritten that somebody else has entered.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { toServer } from '@/api/server'
import { generateLocalRowId } from '@/common/row-ids'
import { toRecords } from '@/common/values'
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { addModel, closeDatabase, editRow, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { restoreFromLogs } from '@/database/recovery'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { restoreWronglyRevertedRowsToUploaded } from '@/database/upkeep/reverted-rows'
import { fileLogger } from '@/logging/file-logger'
import { installPlatform, platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { type HouseholdConflicts, resolveFamilyFileMemberShrinkConflicts } from '@/sync/conflicts/resolve'
import { downloadRecordsOfKind } from '@/sync/download/download-kind'
import { type DownloadKind, downloadKinds } from '@/sync/download/kinds'
import { toColumns } from '@/sync/download/to-rows'
import { createKindProgress } from '@/sync/progress'
import { createRandom } from '../../../sample/data/random'
import type { UploadKindName } from '../kinds'
import { uploadRecords } from '../upload'
import { createSimulatedServer, type ServerRecordFormat } from './server'

/** `SEEDS=500 npx vitest run src/upload/random` runs more simulations, and `FIRST_SEED` selects the first one. */
const SEED_COUNT = Number(process.env.SEEDS ?? 5)
const FIRST_SEED = Number(process.env.FIRST_SEED ?? 1)
const STEP_COUNT = 60

const RESIDENT_ID_NUMBERS = ['330106195203080016', '33010619610914002X', '330106197011230030']
/** The last key holds a picture. */
const EDITED_KEYS = ['remark', 'phone', 'weight', 'photo']

interface SimulatedKind extends ServerRecordFormat {
  name: UploadKindName
  /** The key that identifies the resident. */
  residentKey: 'certNumId' | 'headCertNum'
  dayKey?: 'followupDate' | 'signaTime'
  /** The key of a list inside the record, such as its drugs. */
  itemsKey: string
  blank: StoredRecord
}

const visitKeys = { residentKey: 'certNumId', dayKey: 'followupDate' } as const

const SIMULATED_KINDS: Record<string, SimulatedKind> = {
  profile: {
    ...{ name: 'profile', residentKey: 'certNumId', itemsKey: 'drugs', blank: {} },
    ...{ list: 'basicInfoList', latest: 'basicInfoVO', knownBy: 'certNumId' },
  },
  followUp: {
    ...{ ...visitKeys, name: 'hypertension', itemsKey: 'hyptensFollowUpCurdrugstatList', blank: {} },
    ...{ list: 'followUpList', page: 'hyptensFollowUp', latest: 'hyptensFollowUpVO' },
  },
  commonFollowUp: {
    ...{ ...visitKeys, name: 'general', itemsKey: 'drugs', blank: {}, list: 'dataList', page: 'records' },
  },
  familyFile: {
    ...{ name: 'household', residentKey: 'headCertNum', itemsKey: 'contractFormList', blank: {} },
    ...{ list: 'familyList', knownBy: 'houseNum' },
  },
  personSign: {
    ...{ name: 'contract', residentKey: 'certNumId', dayKey: 'signaTime', itemsKey: 'drugs' },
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

/** A value that a doctor has entered, until the server has confirmed it. */
interface TypedValue {
  value: unknown
  /** The former value. For an item of a list, the key of that list. */
  before: unknown
  /** The server has received the value, so a colleague may have changed it since. */
  hasArrived?: boolean
}

const getItemName = ({ drugName, signaTime, certNumId }: StoredRecord) =>
  String(drugName ?? signaTime ?? certNumId)

/** Without this, waiting operations would appear in the next tablet's journal. */
async function flushJournal() {
  journal.drainPending()
  await fileLogger.flushAllAndWait()
}

/** Creates a tablet with its own database, and tracks what its doctor has entered and seen. */
async function createTablet(name: string, reply: Parameters<typeof installTestPlatform>[0]) {
  await flushJournal()
  installTestPlatform(reply)
  const services = { ...platform }
  const tablet = {
    name,
    /** By row ID and key. */
    typed: new Map<number, Map<string, TypedValue>>(),
    /** The server's records as this tablet last received or sent them. */
    seen: new Map<string, StoredRecord>(),
    hasDeleted: false,
    async use() {
      await flushJournal()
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

/** Printed if a simulation fails. */
const eventLog: string[] = []

async function simulate(seed: string, download: DownloadKind) {
  const { entry } = download
  const { table, headKey } = entry
  const kind = SIMULATED_KINDS[table]!
  const { residentKey, dayKey, itemsKey } = kind
  const random = createRandom(seed)
  const { pick, happens, int } = random
  const server = createSimulatedServer(seed, kind, random)
  const tablets = [await createTablet('A', server.reply), await createTablet('B', server.reply)]
  let [tablet] = tablets as [Tablet, Tablet]
  /** The row whose upload is running. */
  let uploadedRowId = 0
  let uniqueNumber = 0

  const readRows = () => sqlModel<Row>(`SELECT * FROM ${table} WHERE ${notDeletedCondition()} ORDER BY id`)
  const getForm = ({ data }: Row): StoredRecord => parseRecord(data) ?? {}
  const getSlotKey = (form: StoredRecord) =>
    `${form[residentKey]}|${dayKey ? form[dayKey] : ''}`.toUpperCase().slice(0, 29)
  const getItemNames = (form: StoredRecord, listKey: string) => toRecords(form[listKey]).map(getItemName)
  const listKeys = headKey ? [itemsKey, 'familyMemberList'] : [itemsKey]

  const logEvent = (what: string, about?: unknown) =>
    eventLog.push(`${tablet.name} ${what} ${about === undefined ? '' : JSON.stringify(about)}`.slice(0, 2000))

  function saveTypedValue(id: number, field: string, typed: TypedValue): void {
    logEvent(`types into ${id}`, { [field]: typed.value })
    const fields = tablet.typed.get(id) ?? new Map()
    tablet.typed.set(id, fields.set(field, typed))
  }

  async function saveRecord(form: StoredRecord, row?: Row, uploadStatus = '未上传'): Promise<number> {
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

  /** Finds a resident and a day without a record on this tablet, if there are any left. */
  async function findFreeSlot(): Promise<StoredRecord | undefined> {
    const localRecords = (await readRows()).flatMap((row) => [
      getForm(row),
      parseRecord(row.serverData) ?? {},
    ])
    const usedSlots = localRecords.map(getSlotKey)
    const slots = RESIDENT_ID_NUMBERS.flatMap((idNumber) =>
      ['2026-05-01', '2026-05-02'].map((date) => ({
        [residentKey]: idNumber,
        ...(dayKey && { [dayKey]: date }),
      })),
    ).filter((slot) => !usedSlots.includes(getSlotKey(slot)))
    return slots.length ? pick(slots) : undefined
  }

  async function createRecord() {
    const slot = await findFreeSlot()
    if (!slot) return
    // Marks all copies of this record, whatever their identifiers.
    const originId = `${tablet.name}${++uniqueNumber}`
    const id = await saveRecord({
      ...{ ...kind.blank, ...slot, originId, residentName: '王秀英' },
      ...(headKey && {
        houseNum: `H${originId}`,
        familyMemberList: [{ certNumId: slot[residentKey] }],
        contractFormList: [],
      }),
    })
    await editRecord((await readRows()).find((row) => row.id === id)!)
  }

  async function editRecord(row: Row) {
    const form = getForm(row)
    const listKey = pick(listKeys)
    const itemNames = getItemNames(form, listKey)
    const text = `note ${++uniqueNumber}`
    if (happens(0.6)) {
      const field = pick(EDITED_KEYS)
      const isEmptied = happens(0.25) && form[field]
      const value = isEmptied ? '' : field === 'photo' ? `data:${text}` : text
      saveTypedValue(row.id, field, { value, before: form[field] })
      return saveRecord({ ...form, [field]: value }, row)
    }
    // Members are only removed from households that the server knows: a colleague's new household may have the same
    // ones.
    if (itemNames.length && (row.itemId || listKey === itemsKey) && happens(0.3)) {
      const removedItem = pick(itemNames)
      saveTypedValue(row.id, removedItem, { value: false, before: listKey })
      return saveRecord(
        { ...form, [listKey]: toRecords(form[listKey]).filter((one) => getItemName(one) !== removedItem) },
        row,
      )
    }
    const addedItem =
      listKey === 'contractFormList'
        ? { signaTime: `2026-05-10 08:00:${++uniqueNumber}`, modStat: '2', contractItemList: [] }
        : { [listKey === 'familyMemberList' ? 'certNumId' : 'drugName']: text }
    saveTypedValue(row.id, getItemName(addedItem), { value: true, before: listKey })
    return saveRecord({ ...form, [listKey]: [addedItem, ...toRecords(form[listKey])] }, row)
  }

  async function moveRecord(row: Row) {
    const slot = await findFreeSlot()
    // The server keeps only one archive per resident.
    const isTaken =
      !dayKey && [...server.records.values()].some((one) => getSlotKey(one) === getSlotKey(slot ?? {}))
    if (!slot || isTaken) return
    const form = getForm(row)
    const lastServerRecord = parseRecord(row.serverData)
    for (const [field, value] of Object.entries(slot)) {
      if (isSameValue(form[field], value)) continue
      // If the doctor only restores the server's value, a colleague's correction may replace it.
      saveTypedValue(row.id, field, {
        value,
        before: form[field],
        hasArrived: isSameValue(lastServerRecord?.[field], value),
      })
    }
    await saveRecord({ ...form, ...slot }, row)
  }

  /** Whether the record still contains what the doctor has entered. */
  function isTypedValueKept(form: StoredRecord, field: string, { value, before }: TypedValue): boolean {
    if (typeof value === 'boolean') return getItemNames(form, String(before)).includes(field) === value
    // A colleague may have filled a field that the doctor had emptied.
    return value === '' ? !isSameValue(form[field], before) : isSameValue(form[field], value)
  }

  async function checkTypedValues() {
    const rows = await readRows()
    for (const [id, fields] of tablet.typed) {
      const row = rows.find((one) => one.id === id)
      expect(row, `the record ${id} that was changed here`).toBeDefined()
      for (const [field, typed] of fields) {
        if (!typed.hasArrived && !isTypedValueKept(getForm(row!), field, typed))
          expect(getForm(row!), `${field} as it was typed`).toMatchObject({ [field]: typed })
      }
    }
  }

  const originIdsDeletedByOffice = new Set<unknown>()
  /** Records whose resident or day a colleague has changed. */
  const originIdsMovedByColleague = new Set<unknown>()

  /** An upload must not overwrite values that its doctor has seen and not changed. */
  function checkUploadedRecord(form: StoredRecord, replacedRecord?: StoredRecord): void {
    const typedValues = tablet.typed.get(uploadedRowId)
    for (const typed of typedValues?.values() ?? []) typed.hasArrived = true
    if (!replacedRecord) {
      const duplicate = [...server.records.values()].find(({ originId }) => originId === form.originId)
      if (!originIdsDeletedByOffice.has(form.originId) && !originIdsMovedByColleague.has(form.originId))
        expect(duplicate, 'the same record on the server').toBeUndefined()
      return
    }
    if (getSlotKey(replacedRecord) !== getSlotKey(form) && !String(form.originId).startsWith(tablet.name))
      originIdsMovedByColleague.add(form.originId)
    // Without the identifier, the server replaces any archive of the resident, even one that this doctor hasn't seen.
    const hasServerId = [form.id, form.itemId].includes(replacedRecord.id)
    const seenRecord = hasServerId ? tablet.seen.get(String(replacedRecord.id)) : undefined
    for (const field of EDITED_KEYS) {
      if (
        !replacedRecord[field] ||
        typedValues?.has(field) ||
        !isSameValue(seenRecord?.[field], replacedRecord[field])
      )
        continue
      expect(form[field], `${field} on the server`).toEqual(replacedRecord[field])
    }
    for (const name of listKeys) {
      const expectedItems = getItemNames(replacedRecord, name).filter(
        (one) => !typedValues?.has(one) && getItemNames(seenRecord ?? {}, name).includes(one),
      )
      expect(getItemNames(form, name), `${name} on the server`).toEqual(expect.arrayContaining(expectedItems))
    }
  }
  // The upload would treat a failed assertion as a network failure.
  let checkError: unknown
  server.onReceive = (form, replacedRecord) => {
    try {
      checkUploadedRecord(form, replacedRecord)
    } catch (error) {
      checkError ??= error
    }
  }

  async function uploadRecord(row: Row) {
    const typedBefore = new Map(tablet.typed.get(row.id))
    uploadedRowId = row.id
    server.network = pick(['works', 'works', 'works', 'loses the answer', 'drops'])
    server.beforeReply = async () => {
      const [currentRow] = (await readRows()).filter(({ id }) => id === row.id)
      if (currentRow && happens(0.2)) await editRecord(currentRow)
    }
    logEvent(`uploads ${row.id}, the network ${server.network}`, getForm(row))
    const { success, message } = await uploadRecords(kind.name, [row], { silent: true, ask: decideAtRandom })
    logEvent(message)
    if (checkError) throw checkError
    if (!success) return
    const fields = tablet.typed.get(row.id)
    for (const [field, typed] of typedBefore) if (fields?.get(field) === typed) fields.delete(field)
    if (!fields?.size) tablet.typed.delete(row.id)
    const [uploadedRow] = (await readRows()).filter(({ id }) => id === row.id)
    const id = String(uploadedRow?.itemId)
    tablet.seen.set(id, server.records.get(id) ?? {})
  }

  /** The decision replaces what the doctor has entered about members. */
  async function decideAtRandom(
    questions: Parameters<Parameters<typeof resolveFamilyFileMemberShrinkConflicts>[1]>[0],
  ) {
    const decisions = Object.fromEntries(
      questions.map(({ conflictId, choices }) => [conflictId, pick(choices).key]),
    )
    for (const fields of tablet.typed.values())
      for (const [field, { before }] of fields) if (before === 'familyMemberList') fields.delete(field)
    return decisions
  }

  async function synchronise(): Promise<HouseholdConflicts> {
    const credentials = { account: tablet.name, password: '', passwordMd5: 'x' }
    const source = toServer({ ...credentials, posturl: 'http://server', tongbType: 0 })
    const progress = createKindProgress(download.title)
    logEvent('synchronises', server.getVisibleRecords())
    const { conflicts } = await downloadRecordsOfKind(download, source, progress)
    expect(progress.state).toBe('done')
    for (const record of server.getVisibleRecords()) tablet.seen.set(String(record.id), record)
    // Households that wait for a decision don't count as seen.
    for (const { localRow } of conflicts.shrunk) tablet.seen.delete(String(localRow.itemId))
    await checkTypedValues()
    for (const row of await readRows()) {
      // A colleague may have entered the same value.
      const serverRecord =
        parseRecord(row.serverData) ?? (row.uploadStatus === '已上传' ? getForm(row) : undefined)
      for (const [field, typed] of tablet.typed.get(row.id) ?? [])
        if (serverRecord && isTypedValueKept(serverRecord, field, typed)) typed.hasArrived = true
    }
    return conflicts
  }

  async function synchroniseAndDecide() {
    for (let round = 1; ; round++) {
      const conflicts = await synchronise()
      if (!conflicts.duplicate.length && !conflicts.shrunk.length) break
      // A decision may lead to another question, but not endlessly.
      expect(round, 'rounds of questions').toBeLessThan(4)
      await resolveFamilyFileMemberShrinkConflicts(conflicts, decideAtRandom)
      const remainingIds = (await readRows()).map(({ id }) => id)
      for (const id of tablet.typed.keys()) if (!remainingIds.includes(id)) tablet.typed.delete(id)
    }
  }

  async function checkDownload() {
    await synchroniseAndDecide()
    const rows = await readRows()
    for (const record of server.getVisibleRecords()) {
      const matchingRows = rows.filter(({ itemId }) => String(itemId) === record.id)
      // The doctor may have uploaded a second archive, which replaces the first one on the server.
      if (kind.name === 'profile' && matchingRows.length > 1) continue
      expect(matchingRows.map(getForm), 'rows of one record').toHaveLength(1)
      const form = getForm(matchingRows[0]!)
      const typed = tablet.typed.get(matchingRows[0]!.id)
      for (const field of EDITED_KEYS) {
        if (typed?.has(field) || field === 'photo') continue
        if (!isSameValue(form[field], record[field]))
          expect(form, `${field} of the server`).toMatchObject(record)
      }
    }
    const rowsBefore = await sqlModel(`SELECT * FROM ${table} ORDER BY id`)
    await synchronise()
    expect(await sqlModel(`SELECT * FROM ${table} ORDER BY id`), 'after the same download again').toEqual(
      rowsBefore,
    )
  }

  async function restartApplication() {
    logEvent('starts again')
    await prepareDatabase()
    await restoreWronglyRevertedRowsToUploaded()
  }

  /** Ends the application during a synchronisation. The next start has to undo the unfinished part. */
  async function interruptSynchronisation() {
    const { sqlite } = platform
    const { query, run, runMany } = sqlite
    let remainingCalls = int(0, 40)
    const failWhenKilled = <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) => {
      return async (...args: Args) => {
        if (remainingCalls-- <= 0) throw new Error('killed')
        return call(...args)
      }
    }
    Object.assign(sqlite, {
      query: failWhenKilled(query),
      run: failWhenKilled(run),
      runMany: failWhenKilled(runMany),
    })
    await synchronise().catch(() => {})
    Object.assign(sqlite, { query, run, runMany })
    await restartApplication()
  }

  async function deleteRecord({ id, itemId }: Row) {
    await softDeleteModel(table, 'id = ?', undefined, [id])
    tablet.typed.delete(id)
    tablet.hasDeleted = true
    // A new record for the same resident and day may replace it on the server.
    tablet.seen.delete(String(itemId))
    logEvent(`deletes ${id}`)
  }

  /** The office deletes a record, creates it again with another identifier, or adds a second household of its head. */
  function changeOnServer({ id, originId, ...record }: StoredRecord) {
    const isSecondHousehold = headKey && happens(0.3)
    if (isSecondHousehold)
      return server.storeRecord({ ...record, originId: `O${++uniqueNumber}`, houseNum: `H${uniqueNumber}` })
    server.records.delete(String(id))
    originIdsDeletedByOffice.add(originId)
    if (headKey && happens(0.5)) server.storeRecord({ ...record, originId })
  }

  /** Earlier versions lost the server's identifier, or stored it only in the form. */
  async function storeLikeEarlierVersion(idNumber: string) {
    const slot = { [residentKey]: idNumber, ...(dayKey && { [dayKey]: '2026-04-30' }) }
    const { id, ...form } = server.storeRecord({
      ...kind.blank,
      ...slot,
      originId: `O${++uniqueNumber}`,
      houseNum: `H${uniqueNumber}`,
    })
    await saveRecord(happens(0.5) ? { ...form, id } : form, undefined, '已上传')
  }

  eventLog.length = 0
  await tablet.use()
  for (const idNumber of RESIDENT_ID_NUMBERS) if (happens(0.3)) await storeLikeEarlierVersion(idNumber)
  await checkDownload()
  for (let step = 0; step < STEP_COUNT; step++) {
    // The device's clock may be set back.
    vi.setSystemTime(Date.now() + (happens(0.9) ? int(1, 3600) : -int(1, 86_400)) * 1000)
    if (happens(0.3)) {
      tablet = pick(tablets)
      await tablet.use()
    }
    const rows = await readRows()
    const row = rows.length ? pick(rows) : undefined
    const record = server.records.size ? pick([...server.records.values()]) : undefined
    await pick([
      createRecord,
      async () => row && editRecord(row),
      async () => row && editRecord(row),
      async () => row && uploadRecord(row),
      async () => row && uploadRecord(row),
      async () => row && happens(0.3) && moveRecord(row),
      async () => row && happens(0.2) && deleteRecord(row),
      async () => record && happens(0.2) && changeOnServer(record),
      restartApplication,
      interruptSynchronisation,
      checkDownload,
    ])()
    await checkTypedValues()
  }
  for (tablet of tablets) {
    await tablet.use()
    await checkDownload()
    const { results } = await restoreFromLogs()
    const recoveredRows = results.filter(({ status }) => status === 'inserted' || status === 'incomplete')
    // The journal may restore a deleted record once a clean-up has removed its row.
    if (!tablet.hasDeleted) expect(recoveredRows, 'what the journal takes for lost').toEqual([])
    await closeDatabase()
  }
}

afterEach(async () => {
  await flushJournal()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it.each(downloadKinds)(
  'loses no change of $entry.table in random sequences of edits, uploads and synchronisations',
  async (kind) => {
    for (let seed = FIRST_SEED; seed < FIRST_SEED + SEED_COUNT; seed++) {
      vi.spyOn(console, 'warn').mockReturnValue()
      vi.spyOn(console, 'error').mockReturnValue()
      vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-10T08:00:00') })
      setActivePinia(createPinia())
      await simulate(`${kind.entry.table} ${seed}`, kind).catch((error) => {
        throw new Error(`seed ${seed}\n${eventLog.slice(-60).join('\n')}`, { cause: error })
      })
    }
  },
  SEED_COUNT * 10_000,
)
