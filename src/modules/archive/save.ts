/** Stores an archive. The household and the first visits that follow from it come after it, each by itself. */
import { getCompeleteData } from '@/common/completeness'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { text } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { archiveCompleteness } from '@/records/archive'
import { correctPerson } from '@/records/correct-person'
import { DISEASES } from '@/records/kinds'
import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import { readRecord, type StoredRecord } from '@/records/stored'
import { expectCorrections } from '@/sync/renumbered'
import { cancelFirstVisit, createFirstVisit } from './first-visits'
import type { FirstVisit } from './form'
import { keepHousehold } from './household'
import { toForm } from './open'
import { type Disease, toRecord } from './record'

/** By these the server knows one particular archive. */
const SERVER_KEYS = ['id', 'versionNo', 'infoNum', 'barcodeNum', 'inputter', 'inputterId']

export const completenessOf = (record: StoredRecord): string => getCompeleteData(record, archiveCompleteness)

/** What a new archive may take over from this one. */
export const asNewArchive = (archive: StoredRecord): StoredRecord => ({
  ...Object.fromEntries(Object.entries(archive).filter(([key]) => !SERVER_KEYS.includes(key))),
  id: '',
  infoNum: '',
})

/** `diseases` are those that the form asks about, `isHealthy` says that the resident has none. */
export async function saveArchive(
  { id, read, shown, now }: Edit,
  diseases: readonly Disease[],
  isHealthy: boolean,
): Promise<SavedRow> {
  const complete = (form: FormRecord): FormRecord => ({
    ...form,
    compeleteRate: completenessOf(toRecord(form, diseases)),
  })
  let told: string | undefined
  const stored = await storeRecord({
    table: 'profile',
    edit: {
      id,
      read,
      shown: complete(shown),
      now: complete(id === undefined ? asNewArchive(now) : now),
    },
    toRecord({ data }) {
      const record = readRecord(data)
      return record && toForm(record, diseases)
    },
    columns: (record) => ({
      infoNum: text(record.infoNum),
      certNumId: text(record.certNumId),
      barcodeNum: text(record.barcodeNum),
      residentName: text(record.residentName),
      compeleteRate: text(record.compeleteRate),
      divisionId: text(record.divisionId),
      specPopClass: text(record.specPopClass),
      data: JSON.stringify(toRecord(record, diseases, isHealthy)),
    }),
    async along(tx, before, record) {
      const corrected = await correctPerson(tx, before, record)
      if (!corrected) return
      const keepsNumber = isSameIdNumber(before.certNumId, record.certNumId)
      if (!keepsNumber) await expectCorrections(tx, record.certNumId)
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
export async function followArchive(
  record: StoredRecord,
  visits: readonly FirstVisit[],
  before: StoredRecord = {},
  ended: readonly FirstVisit[] = [],
): Promise<{ done: string[]; failed: string[] }> {
  const steps: Step[] = [
    ...(record.householderRel === 'y'
      ? [{ run: () => keepHousehold(record, before), failed: '新建家庭档案 出错啦' }]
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
