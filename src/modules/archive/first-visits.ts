/** A disease that was just written into an archive makes a first follow-up due, until a doctor makes one. */
import { dayToTime, today } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { toText } from '@/common/values'
import { deleteDueVisit } from '@/database/awaited-visits'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { blankCopdVisit, copdCompletenessKeys } from '@/records/copd'
import { blankDiabetesVisit, diabetesCompletenessKeys } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompletenessKeys } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { toVisitColumns } from '@/visits/stored-visits'
import type { FirstVisit } from './form'

interface Blank {
  blank: StoredRecord
  completeness: readonly string[]
}

const blanks: Record<FirstVisit, Blank> = {
  hypertension: { blank: blankHypertensionVisit, completeness: hypertensionCompletenessKeys },
  diabetes: { blank: blankDiabetesVisit, completeness: diabetesCompletenessKeys },
  copd: { blank: blankCopdVisit, completeness: copdCompletenessKeys },
}

/** The name, the ID number and the date, with which the doctor begins. */
const FILLED = 3

/** False when the resident has a visit of this kind already. */
export function createFirstVisit(visit: FirstVisit, archive: StoredRecord): Promise<boolean> {
  const { table, type } = recordKinds[visit]
  const { blank, completeness } = blanks[visit]
  const certNumId = toText(archive.certNumId)
  return runInTransaction(async (tx) => {
    const known = await tx.sqlModel(
      `SELECT id FROM ${table}
       WHERE ${buildResidentCondition()} AND type = ?2 AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, type],
    )
    if (known.length) return false
    const record = {
      ...blank,
      certNumId,
      residentName: toText(archive.residentName),
      flupDoc: '',
      flupDocId: archive.respDoc ?? '',
      specPopClass: archive.specPopClass ?? '',
      divisionId: toText(archive.divisionId),
      firstFollowUp: true,
      compeleteRate: String(Math.round((FILLED / completeness.length) * 100)),
    }
    await tx.addModel(table, {
      id: generateLocalRowId(),
      ...toVisitColumns({ table, type }, record),
      followupDate: null,
      // It is due at once.
      nextFlupDate: dayToTime(today(), 'utc'),
      data: JSON.stringify(record),
    })
    return true
  })
}

/** Answers whether one was due that nobody has made. */
export const cancelFirstVisit = (visit: FirstVisit, archive: StoredRecord): Promise<boolean> =>
  runInTransaction((tx) => deleteDueVisit(tx, recordKinds[visit].type, toText(archive.certNumId)))
