/** Finds the archives of household members. */
import { normalizeIdNumber } from '@/common/id-card'
import { IN_LIST_SQL } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import type { FamilyMember } from '@/records/household'
import { parseRecord, type StoredRecord } from '@/records/stored-record'

/**
 * Judged by the ID number alone. "missing" means that no archive has it, "deleted" that all
 * archives with it are deleted.
 */
export type ArchiveState = 'active' | 'deleted' | 'missing'

interface ArchiveRow {
  infoNum: string | null
  certNumId: string | null
  specPopClass: string | null
  is_deleted: number | string | null
  lastTime: number | null
  data: string | null
}

const toTrimmedText = (value: unknown) => String(value ?? '').trim()
/**
 * Accepts the flag as a number or a text: 1 and "1" mean deleted, while null becomes 0 and counts
 * as active.
 */
const isDeleted = ({ is_deleted }: ArchiveRow) => Number(is_deleted) === 1

/**
 * Both functions search the rows read by one query, so they answer without waiting. Later changes
 * to the archives show up only after loading again.
 */
export interface MemberArchives {
  stateOf: (member: FamilyMember) => ArchiveState
  /**
   * Returns the archive with the member's ID number, or else with the member's archive number. A deleted one is only
   * returned if there is no other.
   */
  archiveOf: (member: FamilyMember) => StoredRecord | undefined
}

/** Used until the archives are loaded. */
export const noArchives: MemberArchives = { stateOf: () => 'active', archiveOf: () => undefined }

/** Returns the population classes from the member's archive, or those in the household if there is no archive. */
export function getMemberPopClasses(member: FamilyMember, { archiveOf }: MemberArchives): string {
  // The source is chosen as a whole. If there is an archive without classes, the result is empty
  // even if the household's member has some, so outdated classes don't reappear.
  const { specPopClass, populationClass, popClass } = archiveOf(member) ?? member
  return toTrimmedText(specPopClass || populationClass || popClass)
}

export async function loadFamilyMemberProfileStatus(
  members: readonly FamilyMember[],
): Promise<MemberArchives> {
  // `flatMap` drops the empty array, so members without a number add nothing to the query.
  const idNumbers = members.flatMap(({ certNumId }) => toTrimmedText(certNumId) || [])
  const archiveNumbers = members.flatMap(({ infoNum }) => toTrimmedText(infoNum) || [])
  // Without any number the query is skipped, and each member is "missing". The order by `id`
  // matters: `archiveOf` takes the last suitable row.
  const rows =
    idNumbers.length || archiveNumbers.length
      ? await sqlModel<ArchiveRow>(
          `SELECT infoNum, certNumId, specPopClass, is_deleted, lastTime, data FROM profile
           WHERE ${buildResidentsCondition()} OR infoNum ${IN_LIST_SQL} ORDER BY id`,
          [idNumbers, archiveNumbers],
        )
      : []
  // An empty number must match nothing. Otherwise a member without an ID number would get the
  // archives that lack one too.
  const findArchiveRows = ({ certNumId, infoNum }: FamilyMember) => {
    const idNumber = normalizeIdNumber(certNumId)
    return {
      byNumber: idNumber ? rows.filter((row) => normalizeIdNumber(row.certNumId) === idNumber) : [],
      byInfoNum: toTrimmedText(infoNum)
        ? rows.filter((row) => toTrimmedText(row.infoNum) === toTrimmedText(infoNum))
        : [],
    }
  }
  return {
    stateOf(member) {
      const { byNumber } = findArchiveRows(member)
      // This check must come first, because `every` is true for an empty list and would report
      // "deleted".
      if (!byNumber.length) return 'missing'
      return byNumber.every(isDeleted) ? 'deleted' : 'active'
    },
    archiveOf(member) {
      const { byInfoNum, byNumber } = findArchiveRows(member)
      const memberRows = byNumber.length ? byNumber : byInfoNum
      // Prefers the active archive with the highest id: of 3 (active) and 7 (deleted), it takes 3.
      // If both are deleted, it takes 7.
      const row = memberRows.findLast((one) => !isDeleted(one)) ?? memberRows.at(-1)
      // Unreadable data becomes an empty object, so the member still gets an archive with the
      // values from the columns.
      const archive = row && (parseRecord(row.data) ?? {})
      const specPopClass = archive?.specPopClass || row?.specPopClass || ''
      // The columns come after the spread, so `lastTime` replaces the one in the data. For
      // `specPopClass` the data has priority, and the column fills in if it is empty.
      return archive && { ...archive, lastTime: row.lastTime, specPopClass }
    },
  }
}
