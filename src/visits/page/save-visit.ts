/** Stores a visit. A resident has one visit of a kind a day, so a second one that day adds to the first. */
import { getCompeleteData } from '@/common/completeness'
import { dayToTime, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { isBlank, toText } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { findDateKey, isDayDependent } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import type { FormEdit } from '@/forms/use-resident-record'
import { findArchive } from '@/records/archive'
import { UserFacingError } from '@/records/refusal'
import { mergeEdit, mergeLists, type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import { isSameValue } from '@/records/versions'
import { addRemovedDrugIds } from '@/upload/kind-parts'
import { findDeletedVisitOfDay, RESTORED_COLUMNS, SERVER_KEYS } from '../deleted-visits'
import { wasResidentMet } from '../form/codes'
import { PERSON_KEYS } from '../form/resident-fields'
import { getVisitRecordKind, type VisitKind, type VisitTable } from '../kind'
import { findSameDayFollowUpRecordId } from '../same-day'
import { readVisitDates, type StoredVisit, toVisitColumns, visitToForm } from '../stored-visits'
import { extractFirstVisitMark } from './open-visit'
import { getListKeys, mergeFormIntoVisit } from './second-visit'

export interface SavedVisit extends SavedRow {
  /** It is the resident's first visit of this kind, which opens the special archive. */
  isFirst: boolean
  /** Under which the visit was stored until now; empty for a new one. */
  formerNumber: string
  /** Keys whose values another visit of that day had already. */
  theirs: string[]
}

/**
 * The stored visit keeps what the server calls it, and a new one has no such names yet, whatever the form brings
 * along from another visit or from before an upload. Only who enters it can have been chosen on the page.
 */
const serverValues = ({ blank }: VisitKind, now: FormRecord, stored: FormRecord, seen: FormRecord) =>
  Object.fromEntries(
    SERVER_KEYS.map((key) => [
      key,
      now[key] === seen[key] ? (stored[key] ?? blank[key] ?? '') : (now[key] ?? ''),
    ]),
  )

/**
 * The archive knows the grid and the classes of the population, and what the resident is called: the ID number may have
 * been typed a moment ago, and the name corrected since the visit was begun. A new visit begins like the last one, and
 * the resident may have moved or fallen ill since: whatever it notes about the person is as the archive has it.
 */
export async function readArchiveValues(visit: FormRecord, isNew: boolean): Promise<FormRecord> {
  const { certNumId, residentName, divisionId, specPopClass } = visit
  try {
    const found = await findArchive(certNumId, undefined, residentName)
    const grid = found?.divisionId
    const known: FormRecord = {
      ...found?.archive,
      ...{ divisionId: grid, infoDivisionId: grid, specPopClass: found?.specPopClass },
    }
    const noted = PERSON_KEYS.filter((key) => isNew && key in visit && !isBlank(known[key]))
    return {
      residentName: found?.residentName || residentName,
      divisionId: toText(divisionId || known.divisionId),
      specPopClass: toText(specPopClass || known.specPopClass),
      ...Object.fromEntries(noted.map((key) => [key, known[key]])),
    }
  } catch (error) {
    console.warn('读取个人档案失败', errorText(error))
    return { divisionId: toText(divisionId) }
  }
}

/**
 * Whoever wasn't met has told nothing, and nothing was measured: what has come along from an earlier visit would pass for
 * that, unless it says its own day. How somebody was missed is known.
 */
function notTold({ blank }: VisitKind, { definition: table, origins, record }: Form): FormRecord {
  if (wasResidentMet(record)) return {}
  const saysItsDay = (key: string) => {
    const day = record[findDateKey(table, key) ?? '']
    return !isBlank(day) && day !== record.followupDate
  }
  const isOld = (key: string) =>
    isDayDependent(table, key) &&
    key !== 'followupMeth' &&
    origins[key]?.day !== undefined &&
    !saysItsDay(key)
  const keys = Object.keys(record).filter(isOld)
  return Object.fromEntries(keys.map((key) => [key, blank[key] ?? '']))
}

async function visitOnSameDay(kind: VisitKind, record: FormRecord, followupDate: number, besides?: number) {
  if (kind.unscheduled) return undefined
  try {
    const { table, type } = getVisitRecordKind(kind.name)
    const found = await findSameDayFollowUpRecordId({
      followUpTableName: table,
      certNumId: toText(record.certNumId),
      followupDateMillis: followupDate,
      followUpType: type,
      excludeRecordId: besides,
    })
    return found || undefined
  } catch (error) {
    console.warn('查找当日随访失败', errorText(error))
    return undefined
  }
}

/** Two visits of one day would become one on the server, so a stored visit can't move to a day that has another. */
async function refuseTakenDay(kind: VisitKind, visit: StoredVisit, record: FormRecord, followupDate: number) {
  const hasMoved =
    storedTimeToDay(visit.followupDate) !== storedTimeToDay(followupDate) ||
    !isSameIdNumber(visit.certNumId, record.certNumId)
  if (hasMoved && (await visitOnSameDay(kind, record, followupDate, Number(visit.id)))) {
    throw new UserFacingError('该日期已存在随访记录，请修改随访日期')
  }
}

const isDeleted = (visit?: TableRow<VisitTable>) => visit?.is_deleted === 1

/** `isFirst` is what the page knows of it. */
export async function saveVisit(
  kind: VisitKind,
  form: Form,
  { id, origins, ...edit }: FormEdit,
  isFirst: boolean,
): Promise<SavedVisit> {
  const known = await readArchiveValues(edit.now, id === undefined)
  const now = { ...edit.now, ...known, ...(id === undefined && notTold(kind, form)) }
  // What a stored visit gets from there is no change of the doctor's.
  const shown = id === undefined ? edit.shown : { ...edit.shown, ...known }
  const followupDate = dayToTime(now.followupDate || today(), 'utc') ?? Date.now()
  const { table, type } = getVisitRecordKind(kind.name)

  function joinContent(edit: RecordEdit, stored: FormRecord, visit?: TableRow<VisitTable>): FormRecord {
    if (!visit) return now
    // Of a deleted visit nothing comes back but what the server calls the rows that this one has, too.
    if (isDeleted(visit)) return { ...now, ...mergeLists(getListKeys(kind), { now, shown: stored }, stored) }
    if (id !== undefined) return mergeEdit(edit, stored)
    return mergeFormIntoVisit(kind, { ...form, record: now }, { record: shown, origins }, stored)
  }

  function join(edit: RecordEdit, stored: FormRecord = {}, row?: TableRow<VisitTable>): FormRecord {
    const { removeMedicineRecordIds } = stored
    const visit = { ...joinContent(edit, stored, row), ...serverValues(kind, now, stored, shown) }
    const record = kind.drugs
      ? addRemovedDrugIds(kind.drugs.list, { ...visit, removeMedicineRecordIds }, stored)
      : visit
    if (!kind.completeness.length) return record
    return { ...record, compeleteRate: getCompeleteData(record, kind.completeness, form.droppedKeys()) }
  }

  const { before, ...saved } = await saveRecord<VisitTable>({
    table,
    edit: { id, read: edit.read, shown, now },
    gone: '保存失败:这条随访已不存在，可能已被删除',
    toRecord: (visit) => extractFirstVisitMark(visitToForm(kind, visit) ?? {}).record,
    async place(tx, visit) {
      if (visit) {
        await refuseTakenDay(kind, visit, now, followupDate)
        return visit
      }
      const ofDay = await visitOnSameDay(kind, now, followupDate)
      if (ofDay === undefined) return findDeletedVisitOfDay(tx, { table, type }, now.certNumId, followupDate)
      return (await tx.findModel<TableRow<VisitTable>>(table, 'id = ?', [ofDay]))[0]
    },
    join,
    columns: (record, visit) => ({
      ...toVisitColumns({ table, type }, record),
      ...(isDeleted(visit) && RESTORED_COLUMNS),
      data: JSON.stringify(kind.toStored?.(record) ?? record),
    }),
  })
  // Whom the visit is about may have been said only after it was begun.
  const visits = await readVisitDates({ table, type }, toText(now.certNumId))
  const hasOthers = visits.some((other) => other.id !== saved.id)
  const former = extractFirstVisitMark((before && visitToForm(kind, before)) ?? {})
  const isSecond = id === undefined && before !== undefined && !isDeleted(before)
  const isTheirs = (key: string) =>
    !isEmptyFor.required(former.record[key]) && isSameValue(saved.record[key], former.record[key])
  return {
    ...saved,
    theirs: isSecond ? Object.keys(former.record).filter(isTheirs) : [],
    formerNumber: id === undefined ? '' : toText(before?.certNumId),
    isFirst: !hasOthers && (isFirst || former.isFirst),
    told: isSecond ? '当日已有随访记录，已更新' : undefined,
  }
}
