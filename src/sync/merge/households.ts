/** Whoever belongs to a household is never dropped silently. */
import { recordsOf } from '@/common/values'
import { findMissingMembers } from '@/records/household'
import type { StoredRecord } from '@/records/stored'

/** -1 when the household has no list of members. */
export const countMembers = ({ familyMemberList }: StoredRecord): number =>
  Array.isArray(familyMemberList) ? recordsOf(familyMemberList).length : -1

/** The same text for the same people, whatever their order. */
export const describeMembers = ({ familyMemberList }: StoredRecord): string =>
  recordsOf(familyMemberList)
    .map(({ certNumId, residentName }) => String(certNumId || residentName).toUpperCase())
    .sort()
    .join()

/** Whom the server has lost since counts as entered here, and stays until a doctor removes them. */
export function withoutLostMembers(known: StoredRecord, server: StoredRecord): StoredRecord {
  const lost = findMissingMembers(known.familyMemberList, server.familyMemberList)
  return {
    ...known,
    familyMemberList: recordsOf(known.familyMemberList).filter((member) => !lost.includes(member)),
  }
}
