/** Creates a due visit when a disease is entered in an archive, and deletes it when the disease is removed. */
import { dayToTime, today } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-ids'
import { toText } from '@/common/values'
import { deleteDueVisit } from '@/database/due-visits'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { blankCopdVisit, copdCompletenessKeys } from '@/records/copd'
import { blankDiabetesVisit, diabetesCompletenessKeys } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompletenessKeys } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored-record'
import { toVisitColumns } from '@/visits/stored-visits'
import type { FirstVisitKind } from './form'

interface FirstVisitTemplate {
  blank: StoredRecord
  completeness: readonly string[]
}

const firstVisitTemplates: Record<FirstVisitKind, FirstVisitTemplate> = {
  hypertension: { blank: blankHypertensionVisit, completeness: hypertensionCompletenessKeys },
  diabetes: { blank: blankDiabetesVisit, completeness: diabetesCompletenessKeys },
  copd: { blank: blankCopdVisit, completeness: copdCompletenessKeys },
}

/**
 * The completeness of a due visit counts these fields as filled: the name, the ID number, and the date, which is filled
 * in when the doctor opens the visit.
 */
const FILLED_FIELD_COUNT = 3

/** Creates a due visit. Returns false if the resident already has a visit of this kind. */
export function createFirstVisit(visitKind: FirstVisitKind, archive: StoredRecord): Promise<boolean> {
  const { table, type } = recordKinds[visitKind]
  const { blank, completeness } = firstVisitTemplates[visitKind]
  const certNumId = toText(archive.certNumId)
  return runInTransaction(async (tx) => {
    const existingVisits = await tx.sqlModel(
      `SELECT id FROM ${table}
       WHERE ${buildResidentCondition()} AND type = ?2 AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, type],
    )
    if (existingVisits.length) return false
    const record = {
      ...blank,
      certNumId,
      residentName: toText(archive.residentName),
      flupDoc: '',
      flupDocId: archive.respDoc ?? '',
      specPopClass: archive.specPopClass ?? '',
      divisionId: toText(archive.divisionId),
      firstFollowUp: true,
      compeleteRate: String(Math.round((FILLED_FIELD_COUNT / completeness.length) * 100)),
    }
    await tx.addModel(table, {
      id: generateLocalRowId(),
      ...toVisitColumns({ table, type }, record),
      followupDate: null,
      nextFlupDate: dayToTime(today(), 'utc'),
      data: JSON.stringify(record),
    })
    return true
  })
}

/** Deletes the due visit, and returns whether there was one. A visit that a doctor has already made stays. */
export const cancelFirstVisit = (visitKind: FirstVisitKind, archive: StoredRecord): Promise<boolean> =>
  runInTransaction((tx) => deleteDueVisit(tx, recordKinds[visitKind].type, toText(archive.certNumId)))
