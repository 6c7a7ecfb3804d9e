/** Households get special care: most edits leave an uploaded one "已上传", and losing a member is easily missed. */
import { readTime } from '@/common/dates'
import type { StoredRecord } from '@/records/stored'

const time = (value: unknown) => readTime(value, 'local') ?? Number.NaN

const listOf = (household: StoredRecord, name: string): StoredRecord[] | undefined => {
  const list = household[name]
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : undefined
}

/** Signed or changed here, and without the number that the server gives. */
const isUnsent = ({ modStat, no }: StoredRecord) => modStat === '2' && !no

/** Each save here marks the household and says when it was. The server says when it last changed its own copy. */
function isSavedSince({ infoModStat, handeTime, updateTime }: StoredRecord, server: StoredRecord): boolean {
  if (infoModStat !== '2' || handeTime === server.handeTime) return false
  return updateTime === server.updateTime || time(handeTime) > time(updateTime)
}

/** Whether an uploaded household holds what the server can't know. */
export function hasUnsentEdits(local: StoredRecord, server: StoredRecord): boolean {
  if (isSavedSince(local, server)) return true
  const received = (listOf(server, 'contractFormList') ?? []).map(({ signaTime }) => time(signaTime))
  return (listOf(local, 'contractFormList') ?? []).some(
    (contract) => isUnsent(contract) && !received.includes(time(contract.signaTime)),
  )
}

/** -1 when the household has no list of members. */
export const countMembers = (household: StoredRecord): number =>
  listOf(household, 'familyMemberList')?.length ?? -1

/** The same text for the same people, whatever their order. */
export const describeMembers = (household: StoredRecord): string | undefined =>
  listOf(household, 'familyMemberList')
    ?.map(({ certNumId, residentName }) => String(certNumId || residentName).toUpperCase())
    .sort()
    .join()
