/** Saves an archive, and then updates the resident's household and first visits. */
import { getCompeleteData } from '@/common/completeness'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { toText } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { archiveCompletenessKeys } from '@/records/archive'
import { correctResidentInRecords } from '@/records/correct-resident'
import { DISEASES } from '@/records/kinds'
import { type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { markRecordsWithChangedIdNumber } from '@/sync/changed-id-numbers'
import { cancelFirstVisit, createFirstVisit } from './first-visits'
import type { FirstVisitKind } from './form'
import { saveHouseholdOfHead } from './household'
import { archiveToForm } from './open'
import { type DictionaryDisease, formToArchive } from './record'

/** The server assigns these values to one archive, so a copy must not have them. */
const SERVER_ASSIGNED_KEYS = ['id', 'versionNo', 'infoNum', 'barcodeNum', 'inputter', 'inputterId']

/**
 * Expects the values in their stored shape, so form values have to pass through `formToArchive`
 * first.
 */
export const getCompleteness = (record: StoredRecord): string =>
  getCompeleteData(record, archiveCompletenessKeys)

/**
 * Drops the server's keys and then adds `id` and `infoNum` again as empty text. For example, `{
 * id: '12', versionNo: 3, phoneNum: '139' }` becomes `{ phoneNum: '139', id: '', infoNum: '' }`.
 * The given archive isn't changed.
 */
export const copyAsNewArchive = (archive: StoredRecord): StoredRecord => ({
  ...Object.fromEntries(Object.entries(archive).filter(([key]) => !SERVER_ASSIGNED_KEYS.includes(key))),
  id: '',
  infoNum: '',
})

/**
 * Leaves the writing to `saveRecord` and supplies what is particular to archives. An `id` of
 * `undefined` means a new archive. `told` is set only if other records of the resident were
 * corrected as well.
 */
export async function saveArchive(
  { id, read, shown, now }: RecordEdit,
  diseases: readonly DictionaryDisease[],
  hasNoDiseases: boolean,
): Promise<SavedRow> {
  // Applied to both `shown` and `now`. If only one had the calculated rate, the two could differ
  // although the doctor changed nothing.
  const addCompleteness = (form: FormRecord): FormRecord => ({
    ...form,
    compeleteRate: getCompleteness(formToArchive(form, diseases)),
  })
  let successMessage: string | undefined
  const savedRow = await saveRecord({
    table: 'profile',
    edit: {
      id,
      read,
      shown: addCompleteness(shown),
      now: addCompleteness(id === undefined ? copyAsNewArchive(now) : now),
    },
    // Gives the stored archive the same shape as the form's values, so that the two can be
    // compared key by key. Data that can't be parsed gives no record.
    toRecord({ data }) {
      const record = parseRecord(data)
      return record && archiveToForm(record, diseases)
    },
    // The columns repeat values from `data`, and both come from the same record so that they
    // agree. `hasNoDiseases` only affects the JSON text.
    columns: (record) => ({
      infoNum: toText(record.infoNum),
      certNumId: toText(record.certNumId),
      barcodeNum: toText(record.barcodeNum),
      residentName: toText(record.residentName),
      compeleteRate: toText(record.compeleteRate),
      divisionId: toText(record.divisionId),
      specPopClass: toText(record.specPopClass),
      data: JSON.stringify(formToArchive(record, diseases, hasNoDiseases)),
    }),
    // Writes through the given `tx`, so these corrections belong to the transaction of the save.
    // If no other record needed correcting, nothing is marked and no message is set. If both name
    // and ID number changed, the message mentions only the ID number.
    async updateRelatedRecords(tx, formerArchive, record) {
      const correctedCount = await correctResidentInRecords(tx, formerArchive, record)
      if (!correctedCount) return
      const hasSameIdNumber = isSameIdNumber(formerArchive.certNumId, record.certNumId)
      if (!hasSameIdNumber) await markRecordsWithChangedIdNumber(tx, record.certNumId)
      successMessage = `保存成功，该居民的其他${correctedCount}条记录也已更正${hasSameIdNumber ? '姓名' : '身份证号'}`
    },
  })
  return { ...savedRow, told: successMessage }
}

interface PostSaveStep {
  /**
   * Returns the success message, or `undefined` if there was nothing to do or report.
   */
  run: () => Promise<string | undefined>
  failureMessage: string
}

/**
 * Updates the resident's household and first visits. If a step fails, the others still run.
 */
export async function updateRecordsAfterSave(
  record: StoredRecord,
  visitKindsToCreate: readonly FirstVisitKind[],
  formerArchive: StoredRecord = {},
  visitKindsToCancel: readonly FirstVisitKind[] = [],
): Promise<{ done: string[]; failed: string[] }> {
  // The steps are only collected here and start in the loop below: first the household, for heads
  // only, then new visits, then cancelled ones.
  const postSaveSteps: PostSaveStep[] = [
    ...(record.householderRel === 'y'
      ? [{ run: () => saveHouseholdOfHead(record, formerArchive), failureMessage: '新建家庭档案 出错啦' }]
      : []),
    ...visitKindsToCreate.map((visitKind) => ({
      // `createFirstVisit` gives a false value if it creates nothing, for example because the
      // resident already has such a visit. That is no failure, so neither list mentions it.
      run: async () =>
        (await createFirstVisit(visitKind, record)) ? `已创建${DISEASES[visitKind].name}随访` : undefined,
      failureMessage: `创建${DISEASES[visitKind].name}随访出错啦`,
    })),
    ...visitKindsToCancel.map((visitKind) => ({
      run: async () =>
        (await cancelFirstVisit(visitKind, record))
          ? `已取消未填写的${DISEASES[visitKind].name}随访`
          : undefined,
      failureMessage: `取消${DISEASES[visitKind].name}随访出错啦`,
    })),
  ]
  const successMessages: string[] = []
  const failureMessages: string[] = []
  // Each step is awaited before the next starts, and has its own `try`, so an error ends only that
  // step.
  for (const { run, failureMessage } of postSaveSteps) {
    try {
      const successMessage = await run()
      if (successMessage) successMessages.push(successMessage)
    } catch (error) {
      console.error(failureMessage, errorText(error))
      failureMessages.push(failureMessage)
    }
  }
  return { done: successMessages, failed: failureMessages }
}
