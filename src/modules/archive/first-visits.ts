/** A disease that was just written into an archive opens its first follow-up, for the doctor to complete. */
import { dayToTime, today } from '@/common/dates'
import { text } from '@/common/values'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { blankCopdVisit, copdCompleteness } from '@/records/copd'
import { blankDiabetesVisit, diabetesCompleteness } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompleteness } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { addVisit } from '@/visits/deleted-visits'
import type { FirstVisit } from './form'

interface Blank {
  blank: StoredRecord
  completeness: readonly string[]
  drugs: string
}

const blanks: Record<FirstVisit, Blank> = {
  hypertension: {
    blank: blankHypertensionVisit,
    completeness: hypertensionCompleteness,
    drugs: 'hyptensFollowUpCurdrugstatList',
  },
  diabetes: {
    blank: blankDiabetesVisit,
    completeness: diabetesCompleteness,
    drugs: 'diabatesFollowUpCurdrugstatList',
  },
  copd: { blank: blankCopdVisit, completeness: copdCompleteness, drugs: 'copdFollowUpCurdrugstatList' },
}

/** The name, the ID number and the date. */
const FILLED = 3

/** False when the resident has a visit of this kind already. */
export function createFirstVisit(visit: FirstVisit, archive: StoredRecord): Promise<boolean> {
  const { table, type } = recordKinds[visit]
  const { blank, completeness, drugs } = blanks[visit]
  const certNumId = text(archive.certNumId)
  const residentName = text(archive.residentName)
  const divisionId = text(archive.divisionId)
  const compeleteRate = String(Math.round((FILLED / completeness.length) * 100))
  const followupDate = today()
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
      residentName,
      followupDate,
      flupDoc: '',
      flupDocId: archive.respDoc ?? '',
      specPopClass: archive.specPopClass ?? '',
      divisionId,
      firstFollowUp: true,
      compeleteRate,
    }
    // It is due at once.
    await addVisit(tx, { type, drugs }, record, { nextFlupDate: dayToTime(followupDate, 'utc') })
    return true
  })
}
