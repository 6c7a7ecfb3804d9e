import { isSameIdNumber } from '@/common/id-card'
import { type FamilyMember, HEAD_OF_HOUSEHOLD } from '@/records/household'

/** Marks the new head. What the former one is to them, and the others, only the doctor knows. */
export const withHead = (members: readonly FamilyMember[], certNumId: string): FamilyMember[] =>
  members.map((member) => {
    if (isSameIdNumber(member.certNumId, certNumId)) return { ...member, relationship: HEAD_OF_HOUSEHOLD }
    return member.relationship === HEAD_OF_HOUSEHOLD ? { ...member, relationship: '' } : member
  })
