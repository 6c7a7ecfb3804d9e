/** What the device knows of the people of a household from their archives. */
import { normalizeIdNumber } from '@/common/id-card'
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import type { FamilyMember } from '@/records/household'
import { parseRecord, type StoredRecord } from '@/records/stored'

export type ArchiveState = 'active' | 'deleted' | 'missing'

interface ArchiveRow {
  infoNum: string | null
  certNumId: string | null
  specPopClass: string | null
  is_deleted: number | string | null
  lastTime: number | null
  data: string | null
}

const trimmed = (value: unknown) => String(value ?? '').trim()
const isDeleted = ({ is_deleted }: ArchiveRow) => Number(is_deleted) === 1

export interface MemberArchives {
  stateOf: (member: FamilyMember) => ArchiveState
  /** The archive itself, found by its number or by the ID number; one that was deleted counts when there is no other. */
  archiveOf: (member: FamilyMember) => StoredRecord | undefined
}

export const noArchives: MemberArchives = { stateOf: () => 'active', archiveOf: () => undefined }

/** The classes of the population that a member belongs to. Whoever has an archive is what that says. */
export function getMemberClasses(member: FamilyMember, { archiveOf }: MemberArchives): string {
  const { specPopClass, populationClass, popClass } = archiveOf(member) ?? member
  return trimmed(specPopClass || populationClass || popClass)
}

export async function loadFamilyMemberProfileStatus(
  members: readonly FamilyMember[],
): Promise<MemberArchives> {
  const numbers = members.flatMap(({ certNumId }) => trimmed(certNumId) || [])
  const infoNums = members.flatMap(({ infoNum }) => trimmed(infoNum) || [])
  const rows =
    numbers.length || infoNums.length
      ? await sqlModel<ArchiveRow>(
          `SELECT infoNum, certNumId, specPopClass, is_deleted, lastTime, data FROM profile
           WHERE ${buildResidentsCondition()} OR infoNum ${IN_LIST} ORDER BY id`,
          [numbers, infoNums],
        )
      : []
  const of = ({ certNumId, infoNum }: FamilyMember) => {
    const number = normalizeIdNumber(certNumId)
    return {
      byNumber: number ? rows.filter((row) => normalizeIdNumber(row.certNumId) === number) : [],
      byInfoNum: trimmed(infoNum) ? rows.filter((row) => trimmed(row.infoNum) === trimmed(infoNum)) : [],
    }
  }
  return {
    stateOf(member) {
      const { byNumber } = of(member)
      if (!byNumber.length) return 'missing'
      return byNumber.every(isDeleted) ? 'deleted' : 'active'
    },
    archiveOf(member) {
      const { byInfoNum, byNumber } = of(member)
      const own = byNumber.length ? byNumber : byInfoNum
      const row = own.findLast((one) => !isDeleted(one)) ?? own.at(-1)
      const archive = row && (parseRecord(row.data) ?? {})
      const specPopClass = archive?.specPopClass || row?.specPopClass || ''
      return archive && { ...archive, lastTime: row.lastTime, specPopClass }
    },
  }
}
