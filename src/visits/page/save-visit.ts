/** Saves a visit. A second visit of the same kind, resident and day is merged into the first. */
import { getCompeleteData } from '@/common/completeness'
import { dayToTime, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { isBlank, toText } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { findDateKey, isDayDependent } from '@/forms/carry-over'
import type { Form, FormRecord } from '@/forms/types'
import type { FormEdit } from '@/forms/use-resident-record'
import { findArchive } from '@/records/archive'
import { mergeEdit, mergeLists, type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import { UserFacingError } from '@/records/user-facing-errors'
import { isSameValue } from '@/records/versions'
import { addRemovedDrugIds } from '@/upload/kind-parts'
import { findDeletedVisitOfDay, NOT_DELETED_VALUES, SERVER_IDENTITY_KEYS } from '../deleted-visits'
import { wasResidentMet } from '../form/codes'
import { RESIDENT_DETAIL_KEYS } from '../form/resident-fields'
import { getVisitRecordKind, type VisitKind, type VisitTable } from '../kind'
import { findSameDayFollowUpRecordId } from '../same-day'
import { readVisitOptions, type StoredVisit, toVisitColumns, visitToForm } from '../stored-visits'
import { extractFirstVisitMark } from './open-visit'
import { getListKeys, mergeFormIntoVisit } from './second-visit'

export interface SavedVisit extends SavedRow {
  /** The resident's first visit of this kind, which creates the special archive. */
  isFirst: boolean
  /** The resident's ID number before this save. Empty for a new visit. */
  formerNumber: string
  /** Keys of values that an earlier visit of the same day already had. */
  unchangedKeys: string[]
}

/**
 * Returns the server identifiers of the stored visit. Those in the form may belong to a copied visit, or be older than
 * an upload. Only a changed inputter is taken from the form.
 */
const getServerIdentityValues = (
  { blank }: VisitKind,
  formRecord: FormRecord,
  storedRecord: FormRecord,
  shownRecord: FormRecord,
) =>
  Object.fromEntries(
    SERVER_IDENTITY_KEYS.map((key) => [
      key,
      formRecord[key] === shownRecord[key]
        ? (storedRecord[key] ?? blank[key] ?? '')
        : (formRecord[key] ?? ''),
    ]),
  )

/**
 * Reads name, grid and population class from the resident's archive. A new visit also gets all other personal data from
 * there, because those copied from the last visit may be outdated.
 */
export async function readArchiveValues(visit: FormRecord, isNew: boolean): Promise<FormRecord> {
  const { certNumId, residentName, divisionId, specPopClass } = visit
  try {
    const archiveRow = await findArchive(certNumId, undefined, residentName)
    const gridId = archiveRow?.divisionId
    const archiveValues: FormRecord = {
      ...archiveRow?.archive,
      ...{ divisionId: gridId, infoDivisionId: gridId, specPopClass: archiveRow?.specPopClass },
    }
    const detailKeys = RESIDENT_DETAIL_KEYS.filter(
      (key) => isNew && key in visit && !isBlank(archiveValues[key]),
    )
    return {
      residentName: archiveRow?.residentName || residentName,
      divisionId: toText(divisionId || archiveValues.divisionId),
      specPopClass: toText(specPopClass || archiveValues.specPopClass),
      ...Object.fromEntries(detailKeys.map((key) => [key, archiveValues[key]])),
    }
  } catch (error) {
    console.warn('读取个人档案失败', errorText(error))
    return { divisionId: toText(divisionId) }
  }
}

/**
 * Returns blank values to replace those that were carried over into a missed visit. They would look like new answers.
 * Values with an earlier date of their own stay.
 */
function getBlanksForOutdatedValues({ blank }: VisitKind, { definition, origins, record }: Form): FormRecord {
  if (wasResidentMet(record)) return {}
  const hasOwnDate = (key: string) => {
    const day = record[findDateKey(definition, key) ?? '']
    return !isBlank(day) && day !== record.followupDate
  }
  const isOutdated = (key: string) =>
    isDayDependent(definition, key) &&
    key !== 'followupMeth' &&
    origins[key]?.day !== undefined &&
    !hasOwnDate(key)
  const outdatedKeys = Object.keys(record).filter(isOutdated)
  return Object.fromEntries(outdatedKeys.map((key) => [key, blank[key] ?? '']))
}

async function findVisitIdOnSameDay(
  kind: VisitKind,
  record: FormRecord,
  followupDate: number,
  excludedId?: number,
) {
  if (kind.unscheduled) return undefined
  try {
    const { table, type } = getVisitRecordKind(kind.name)
    const rowId = await findSameDayFollowUpRecordId({
      followUpTableName: table,
      certNumId: toText(record.certNumId),
      followupDateMillis: followupDate,
      followUpType: type,
      excludeRecordId: excludedId,
    })
    return rowId || undefined
  } catch (error) {
    console.warn('查找当日随访失败', errorText(error))
    return undefined
  }
}

/** Refuses to move a visit to a day that already has one, because the server would merge them. */
async function ensureDayIsFree(
  kind: VisitKind,
  visit: StoredVisit,
  record: FormRecord,
  followupDate: number,
) {
  const hasDayOrResidentChanged =
    storedTimeToDay(visit.followupDate) !== storedTimeToDay(followupDate) ||
    !isSameIdNumber(visit.certNumId, record.certNumId)
  if (hasDayOrResidentChanged && (await findVisitIdOnSameDay(kind, record, followupDate, Number(visit.id)))) {
    throw new UserFacingError('该日期已存在随访记录，请修改随访日期')
  }
}

const isDeleted = (visit?: TableRow<VisitTable>) => visit?.is_deleted === 1

/** `isFirst` is the page's assumption, which is checked against the stored visits. */
export async function saveVisit(
  kind: VisitKind,
  form: Form,
  { id, origins, ...edit }: FormEdit,
  isFirst: boolean,
): Promise<SavedVisit> {
  const archiveValues = await readArchiveValues(edit.now, id === undefined)
  const recordToSave = {
    ...edit.now,
    ...archiveValues,
    ...(id === undefined && getBlanksForOutdatedValues(kind, form)),
  }
  // Values from the archive don't count as changes by the doctor.
  const shownRecord = id === undefined ? edit.shown : { ...edit.shown, ...archiveValues }
  const followupDate = dayToTime(recordToSave.followupDate || today(), 'utc') ?? Date.now()
  const { table, type } = getVisitRecordKind(kind.name)

  function mergeWithStoredRecord(
    edit: RecordEdit,
    storedRecord: FormRecord,
    visit?: TableRow<VisitTable>,
  ): FormRecord {
    if (!visit) return recordToSave
    // Only the server identifiers of list rows are restored from a deleted visit.
    if (isDeleted(visit))
      return {
        ...recordToSave,
        ...mergeLists(getListKeys(kind), { now: recordToSave, shown: storedRecord }, storedRecord),
      }
    if (id !== undefined) return mergeEdit(edit, storedRecord)
    return mergeFormIntoVisit(
      kind,
      { ...form, record: recordToSave },
      { record: shownRecord, origins },
      storedRecord,
    )
  }

  function createRecordToStore(
    edit: RecordEdit,
    storedRecord: FormRecord = {},
    row?: TableRow<VisitTable>,
  ): FormRecord {
    const { removeMedicineRecordIds } = storedRecord
    const mergedVisit = {
      ...mergeWithStoredRecord(edit, storedRecord, row),
      ...getServerIdentityValues(kind, recordToSave, storedRecord, shownRecord),
    }
    const record = kind.drugs
      ? addRemovedDrugIds(kind.drugs.list, { ...mergedVisit, removeMedicineRecordIds }, storedRecord)
      : mergedVisit
    if (!kind.completeness.length) return record
    return { ...record, compeleteRate: getCompeleteData(record, kind.completeness, form.droppedKeys()) }
  }

  const { before, ...saved } = await saveRecord<VisitTable>({
    table,
    edit: { id, read: edit.read, shown: shownRecord, now: recordToSave },
    deletedMessage: '保存失败:这条随访已不存在，可能已被删除',
    toRecord: (visit) => extractFirstVisitMark(visitToForm(kind, visit) ?? {}).record,
    async findTargetRow(tx, visit) {
      if (visit) {
        await ensureDayIsFree(kind, visit, recordToSave, followupDate)
        return visit
      }
      const sameDayVisitId = await findVisitIdOnSameDay(kind, recordToSave, followupDate)
      if (sameDayVisitId === undefined)
        return findDeletedVisitOfDay(tx, { table, type }, recordToSave.certNumId, followupDate)
      return (await tx.findModel<TableRow<VisitTable>>(table, 'id = ?', [sameDayVisitId]))[0]
    },
    mergeWithRow: createRecordToStore,
    columns: (record, visit) => ({
      ...toVisitColumns({ table, type }, record),
      ...(isDeleted(visit) && NOT_DELETED_VALUES),
      data: JSON.stringify(kind.toStored?.(record) ?? record),
    }),
  })
  // Searches for other visits only now, because the doctor may have selected the resident late.
  const datedVisits = await readVisitOptions({ table, type }, toText(recordToSave.certNumId))
  const hasOtherVisits = datedVisits.some((other) => other.id !== saved.id)
  const formerVisit = extractFirstVisitMark((before && visitToForm(kind, before)) ?? {})
  const isSecondVisitOfDay = id === undefined && before !== undefined && !isDeleted(before)
  const isUnchanged = (key: string) =>
    !isEmptyFor.required(formerVisit.record[key]) && isSameValue(saved.record[key], formerVisit.record[key])
  return {
    ...saved,
    unchangedKeys: isSecondVisitOfDay ? Object.keys(formerVisit.record).filter(isUnchanged) : [],
    formerNumber: id === undefined ? '' : toText(before?.certNumId),
    isFirst: !hasOtherVisits && (isFirst || formerVisit.isFirst),
    told: isSecondVisitOfDay ? '当日已有随访记录，已更新' : undefined,
  }
}
