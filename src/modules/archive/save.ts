/** Stores an archive. The household and the first visits that follow from it come after it, each by itself. */
import { getCompeleteData } from '@/common/completeness'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { toText } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { archiveCompletenessKeys } from '@/records/archive'
import { correctResidentInRecords } from '@/records/correct-person'
import { DISEASES } from '@/records/kinds'
import { type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { markRecordsAsRenumbered } from '@/sync/renumbered'
import { cancelFirstVisit, createFirstVisit } from './first-visits'
import type { FirstVisit } from './form'
import { saveHouseholdOfHead } from './household'
import { archiveToForm } from './open'
import { formToArchive, type ListedDisease } from './record'

/** By these the server knows one particular archive. */
const SERVER_KEYS = ['id', 'versionNo', 'infoNum', 'barcodeNum', 'inputter', 'inputterId']

export const getCompleteness = (record: StoredRecord): string =>
  getCompeleteData(record, archiveCompletenessKeys)

/** What a new archive may take over from this one. */
export const copyAsNewArchive = (archive: StoredRecord): StoredRecord => ({
  ...Object.fromEntries(Object.entries(archive).filter(([key]) => !SERVER_KEYS.includes(key))),
  id: '',
  infoNum: '',
})

/** `diseases` are those that the form asks about, `isHealthy` says that the resident has none. */
export async function saveArchive(
  { id, read, shown, now }: RecordEdit,
  diseases: readonly ListedDisease[],
  isHealthy: boolean,
): Promise<SavedRow> {
  const complete = (form: FormRecord): FormRecord => ({
    ...form,
    compeleteRate: getCompleteness(formToArchive(form, diseases)),
  })
  let told: string | undefined
  const stored = await saveRecord({
    table: 'profile',
    edit: {
      id,
      read,
      shown: complete(shown),
      now: complete(id === undefined ? copyAsNewArchive(now) : now),
    },
    toRecord({ data }) {
      const record = parseRecord(data)
      return record && archiveToForm(record, diseases)
    },
    columns: (record) => ({
      infoNum: toText(record.infoNum),
      certNumId: toText(record.certNumId),
      barcodeNum: toText(record.barcodeNum),
      residentName: toText(record.residentName),
      compeleteRate: toText(record.compeleteRate),
      divisionId: toText(record.divisionId),
      specPopClass: toText(record.specPopClass),
      data: JSON.stringify(formToArchive(record, diseases, isHealthy)),
    }),
    async updateRelatedRecords(tx, before, record) {
      const corrected = await correctResidentInRecords(tx, before, record)
      if (!corrected) return
      const keepsNumber = isSameIdNumber(before.certNumId, record.certNumId)
      if (!keepsNumber) await markRecordsAsRenumbered(tx, record.certNumId)
      told = `保存成功，该居民的其他${corrected}条记录也已更正${keepsNumber ? '姓名' : '身份证号'}`
    },
  })
  return { ...stored, told }
}

interface Step {
  run: () => Promise<string | undefined>
  failed: string
}

/**
 * What else a save brings about; `before` is the archive as it was until then, `ended` is for diseases that it had by
 * mistake. Each step says what it did, and one that fails doesn't keep the others back.
 */
export async function updateRecordsAfterSave(
  record: StoredRecord,
  visits: readonly FirstVisit[],
  before: StoredRecord = {},
  ended: readonly FirstVisit[] = [],
): Promise<{ done: string[]; failed: string[] }> {
  const steps: Step[] = [
    ...(record.householderRel === 'y'
      ? [{ run: () => saveHouseholdOfHead(record, before), failed: '新建家庭档案 出错啦' }]
      : []),
    ...visits.map((visit) => ({
      run: async () =>
        (await createFirstVisit(visit, record)) ? `已创建${DISEASES[visit].name}随访` : undefined,
      failed: `创建${DISEASES[visit].name}随访出错啦`,
    })),
    ...ended.map((visit) => ({
      run: async () =>
        (await cancelFirstVisit(visit, record)) ? `已取消未填写的${DISEASES[visit].name}随访` : undefined,
      failed: `取消${DISEASES[visit].name}随访出错啦`,
    })),
  ]
  const done: string[] = []
  const failed: string[] = []
  for (const { run, failed: message } of steps) {
    try {
      const told = await run()
      if (told) done.push(told)
    } catch (error) {
      console.error(message, errorText(error))
      failed.push(message)
    }
  }
  return { done, failed }
}
