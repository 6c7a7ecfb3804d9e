import { parseDay } from '@/common/dates'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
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
export function copyLastContract(last: StoredRecord): StoredRecord {
  const dropped = new Set([...HISTORY, ...(isDoctorGone(last.contractDocId) ? DOCTOR : [])])
  return Object.fromEntries(Object.entries(last).filter(([key]) => !dropped.has(key)))
}

/**
 * Whether a telephone number that stood somewhere at a time is later than those of the last contract. One that a contract
 * before had already is not: the resident has told another one when signing.
 */
export const isNewerPhoneNumber = (
  number: unknown,
  time: unknown,
  { signaTime }: StoredRecord,
  contractsBefore: readonly StoredRecord[],
): boolean =>
  !!number &&
  parseDay(time) > parseDay(signaTime) &&
  !contractsBefore.some((contract) => Object.values(contract).includes(number))

/** What the contract page is opened with for a resident: the new contract goes on from their last one. */
export async function getContractPageQuery({
  certNumId,
  residentName,
  specPopClass,
}: Pick<ArchiveRow, 'certNumId' | 'residentName' | 'specPopClass'>): Promise<PageQuery> {
  const [last] = certNumId
    ? await sqlModel<{ id: number }>(
        `SELECT id FROM personSign WHERE ${buildResidentCondition()} AND ${notDeletedCondition()}
         ORDER BY lastTime DESC, id DESC LIMIT 1`,
        [certNumId],
      )
    : []
  return last ? { type: 'create', id: last.id } : { type: 'create1', certNumId, residentName, specPopClass }
}
