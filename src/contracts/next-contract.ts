import { readDay } from '@/common/dates'
import { sqlModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { PageQuery } from '@/platform'
import type { ArchiveRow } from '@/records/archive'
import type { StoredRecord } from '@/records/stored'
import { isDoctorGone } from './teams'

/** Who made a contract, and how it ended. */
const HISTORY = [
  ...['logeTime', 'inputter', 'inputterId', 'createId', 'createPer', 'createName', 'createUser'],
  ...['signingStatus', 'isTerminContract', 'dissolTime', 'dissolver', 'dissolverSigin', 'terminReason'],
]
const DOCTOR = ['contractDocId', 'contractDoc', 'assesDoc', 'assesDocName']

/** What a new contract takes over from the last one: neither its history nor a doctor who has left. */
export function likeLast(last: StoredRecord): StoredRecord {
  const dropped = new Set([...HISTORY, ...(isDoctorGone(last.contractDocId) ? DOCTOR : [])])
  return Object.fromEntries(Object.entries(last).filter(([key]) => !dropped.has(key)))
}

/** Whether something was written after this contract, so that its telephone numbers are the later ones. */
export const isSince = ({ signaTime }: StoredRecord, time: unknown): boolean =>
  readDay(time) > readDay(signaTime)

/** What the contract page is opened with for a resident: the new contract goes on from their last one. */
export async function nextContract({
  certNumId,
  residentName,
  specPopClass,
}: Pick<ArchiveRow, 'certNumId' | 'residentName' | 'specPopClass'>): Promise<PageQuery> {
  const [last] = certNumId
    ? await sqlModel<{ id: number }>(
        `SELECT id FROM personSign WHERE ${ofResident()} AND ${notDeletedCondition()}
         ORDER BY lastTime DESC, id DESC LIMIT 1`,
        [certNumId],
      )
    : []
  return last ? { type: 'create', id: last.id } : { type: 'create1', certNumId, residentName, specPopClass }
}
