/** Merges households without silently removing a member. */
import { toRecords } from '@/common/values'
import { ensureSingleHead, findMissingMembers } from '@/records/household'
import { mergeRecords } from '@/records/merge'
import { withCurrentNames } from '@/records/resident-names'
import type { StoredRecord } from '@/records/stored-record'

/** Returns -1 if the household has no member list. */
export const countMembers = ({ familyMemberList }: StoredRecord): number =>
  Array.isArray(familyMemberList) ? toRecords(familyMemberList).length : -1

/** Returns the same text for the same members, whatever their order. */
export const getMembersKey = ({ familyMemberList }: StoredRecord): string =>
  toRecords(familyMemberList)
    .map(({ certNumId, residentName }) => String(certNumId || residentName).toUpperCase())
    .sort()
    .join()

/**
 * Omits members that the server has lost. The merge then treats them as added on this device, and keeps them until a
 * doctor removes them.
 */
function omitMembersMissingOnServer(
  lastServerRecord: StoredRecord,
  serverRecord: StoredRecord,
): StoredRecord {
  const missingMembers = findMissingMembers(lastServerRecord.familyMemberList, serverRecord.familyMemberList)
  return {
    ...lastServerRecord,
    familyMemberList: toRecords(lastServerRecord.familyMemberList).filter(
      (member) => !missingMembers.includes(member),
    ),
  }
}

/** Merges a household like `mergeRecords`, and makes sure that it has a single head. */
export function mergeHouseholds(
  localRecord: StoredRecord,
  serverRecord: StoredRecord,
  earlierVersions: readonly (StoredRecord | undefined)[],
): StoredRecord {
  // Downloaded households have corrected names. Earlier versions get them, too, so that a corrected name isn't taken for
  // a change.
  const [lastServerRecord, ...sentRecords] = earlierVersions.map((version) => withCurrentNames(version))
  return ensureSingleHead(
    mergeRecords(localRecord, serverRecord, [
      lastServerRecord && omitMembersMissingOnServer(lastServerRecord, serverRecord),
      ...sentRecords,
    ]),
  )
}
