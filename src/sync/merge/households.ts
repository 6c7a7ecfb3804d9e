/** Whoever belongs to a household is never dropped silently. */
import { toRecords } from '@/common/values'
import { ensureSingleHead, findMissingMembers } from '@/records/household'
import { mergeRecords } from '@/records/join'
import { withCurrentNames } from '@/records/people'
import type { StoredRecord } from '@/records/stored'

/** -1 when the household has no list of members. */
export const countMembers = ({ familyMemberList }: StoredRecord): number =>
  Array.isArray(familyMemberList) ? toRecords(familyMemberList).length : -1

/** The same text for the same people, whatever their order. */
export const describeMembers = ({ familyMemberList }: StoredRecord): string =>
  toRecords(familyMemberList)
    .map(({ certNumId, residentName }) => String(certNumId || residentName).toUpperCase())
    .sort()
    .join()

/** Whom the server has lost since counts as entered here, and stays until a doctor removes them. */
function withoutLostMembers(known: StoredRecord, server: StoredRecord): StoredRecord {
  const lost = findMissingMembers(known.familyMemberList, server.familyMemberList)
  return {
    ...known,
    familyMemberList: toRecords(known.familyMemberList).filter((member) => !lost.includes(member)),
  }
}

/** Lays what was changed here over the server's version. The earlier ones are those of `joinRecords`. */
export function mergeHouseholds(
  own: StoredRecord,
  server: StoredRecord,
  earlier: readonly (StoredRecord | undefined)[],
): StoredRecord {
  // The server's people come with corrected names, which are no change.
  const [known, ...sent] = earlier.map((version) => withCurrentNames(version))
  return ensureSingleHead(mergeRecords(own, server, [known && withoutLostMembers(known, server), ...sent]))
}
