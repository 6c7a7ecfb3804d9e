import { isSameIdNumber } from '@/common/id-card'
import { type FamilyMember, HEAD_OF_HOUSEHOLD } from '@/records/household'

/**
 * Marks the new head. What the former one is to them, and the others, only the doctor knows. Whoever was the head before
 * finds all as it was then.
 */
export const withHead = (
  members: readonly FamilyMember[],
  certNumId: string,
  before: readonly FamilyMember[] = [],
): FamilyMember[] =>
  members.map((member) => {
    const known = before.find((one) => isSameIdNumber(one.certNumId, member.certNumId))
    if (known) return { ...member, relationship: known.relationship }
    if (isSameIdNumber(member.certNumId, certNumId)) return { ...member, relationship: HEAD_OF_HOUSEHOLD }
    return member.relationship === HEAD_OF_HOUSEHOLD ? { ...member, relationship: '' } : member
  })
