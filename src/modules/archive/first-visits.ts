/** A disease that was just written into an archive makes a first follow-up due, until a doctor makes one. */
import { dayToTime, today } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { removeAwaitedVisit } from '@/database/awaited-visits'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { blankCopdVisit, copdCompleteness } from '@/records/copd'
import { blankDiabetesVisit, diabetesCompleteness } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompleteness } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { columnsOf } from '@/visits/stored-visits'
import type { FirstVisit } from './form'

interface Blank {
  blank: StoredRecord
  completeness: readonly string[]
}

const blanks: Record<FirstVisit, Blank> = {
  hypertension: { blank: blankHypertensionVisit, completeness: hypertensionCompleteness },
  diabetes: { blank: blankDiabetesVisit, completeness: diabetesCompleteness },
  copd: { blank: blankCopdVisit, completeness: copdCompleteness },
}

/** The name, the ID number and the date, with which the doctor begins. */
const FILLED = 3

/** False when the resident has a visit of this kind already. */
export function createFirstVisit(visit: FirstVisit, archive: StoredRecord): Promise<boolean> {
  const { table, type } = recordKinds[visit]
  const { blank, completeness } = blanks[visit]
  const certNumId = text(archive.certNumId)
  return runInTransaction(async (tx) => {
    const known = await tx.sqlModel(
      `SELECT id FROM ${table}
       WHERE ${ofResident()} AND type = ?2 AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, type],
    )
    if (known.length) return false
    const record = {
      ...blank,
      certNumId,
      residentName: text(archive.residentName),
      flupDoc: '',
      flupDocId: archive.respDoc ?? '',
      specPopClass: archive.specPopClass ?? '',
      divisionId: text(archive.divisionId),
      firstFollowUp: true,
      compeleteRate: String(Math.round((FILLED / completeness.length) * 100)),
    }
    await tx.addModel(table, {
      id: generateLocalRowId(),
      ...columnsOf({ table, type }, record),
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
  runInTransaction((tx) => removeAwaitedVisit(tx, recordKinds[visit].type, text(archive.certNumId)))
