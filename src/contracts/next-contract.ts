import { parseDay } from '@/common/dates'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { PageQuery } from '@/platform'
import type { ArchiveRow } from '@/records/archive'
import type { StoredRecord } from '@/records/stored-record'
import { isDoctorGone } from './teams'

/** The keys of a contract's creation and termination. */
const CREATION_AND_TERMINATION_KEYS = [
  ...['logeTime', 'inputter', 'inputterId', 'createId', 'createPer', 'createName', 'createUser'],
  ...['signingStatus', 'isTerminContract', 'dissolTime', 'dissolver', 'dissolverSigin', 'terminReason'],
]
const DOCTOR_KEYS = ['contractDocId', 'contractDoc', 'assesDoc', 'assesDocName']

/** Copies the last contract for a new one. Omits who created or terminated it, and a doctor who has left. */
export function copyLastContract(lastContract: StoredRecord): StoredRecord {
  const omittedKeys = new Set([
    ...CREATION_AND_TERMINATION_KEYS,
    ...(isDoctorGone(lastContract.contractDocId) ? DOCTOR_KEYS : []),
  ])
  return Object.fromEntries(Object.entries(lastContract).filter(([key]) => !omittedKeys.has(key)))
}

/**
 * Whether a phone number that was stored at `time` is newer than the last contract. A number from an earlier contract
 * never is: the resident has given another one since.
 */
export const isNewerPhoneNumber = (
  number: unknown,
  time: unknown,
  { signaTime }: StoredRecord,
  earlierContracts: readonly StoredRecord[],
): boolean =>
  !!number &&
  parseDay(time) > parseDay(signaTime) &&
  !earlierContracts.some((contract) => Object.values(contract).includes(number))

/**
 * Returns the query for the page of a new contract, which is prefilled from the resident's last one, if there is any.
 */
export async function getContractPageQuery({
  certNumId,
  residentName,
  specPopClass,
}: Pick<ArchiveRow, 'certNumId' | 'residentName' | 'specPopClass'>): Promise<PageQuery> {
  const [lastContract] = certNumId
    ? await sqlModel<{ id: number }>(
        `SELECT id FROM personSign WHERE ${buildResidentCondition()} AND ${notDeletedCondition()}
         ORDER BY lastTime DESC, id DESC LIMIT 1`,
        [certNumId],
      )
    : []
  return lastContract
    ? { type: 'create', id: lastContract.id }
    : { type: 'create1', certNumId, residentName, specPopClass }
}
