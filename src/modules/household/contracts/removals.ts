/** Removes a member's lines from the contracts, and restores them if the doctor adds the member again. */
import { isSameIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import {
  type ContractLine,
  type FamilyContract,
  type FamilyMember,
  HEAD_OF_HOUSEHOLD_CODE,
  type Household,
  isSamePerson,
  mapContractLinesToMembers,
} from '@/records/household'
import { findCounterpart } from '@/records/merge'

/**
 * A removed member with the former position, the remaining members, and the contracts before the removal. The position
 * is needed for members who share a name: only the order tells their contract lines apart.
 */
export interface MemberRemoval {
  member: FamilyMember
  position: number
  others: readonly FamilyMember[]
  contracts: readonly FamilyContract[]
}

type MembersAndContracts = Pick<Household, 'headCertNum' | 'familyMemberList' | 'contractFormList'>

function findMemberLine(
  { contractItemList }: FamilyContract,
  { member, position, others }: MemberRemoval,
): ContractLine | undefined {
  // If the member was listed twice, one entry remains in the household and keeps the contract line. So the removed entry
  // is put last.
  const wasListedTwice = others.some(({ certNumId }) => isSameIdNumber(certNumId, member.certNumId))
  const members = others.toSpliced(wasListedTwice ? others.length : position, 0, member)
  return [...mapContractLinesToMembers(contractItemList, members)].find(([, owner]) => owner === member)?.[0]
}

/** Returns the contracts without the removed member's lines. */
export const removeMemberLines = (removal: MemberRemoval): FamilyContract[] =>
  removal.contracts.map((contract) => {
    const memberLine = findMemberLine(contract, removal)
    return { ...contract, contractItemList: contract.contractItemList.filter((line) => line !== memberLine) }
  })

/**
 * Omits contracts that the doctor has deleted. Call this before a new contract is signed: otherwise the new one could be
 * taken for a deleted one, and the removed member would be added to it.
 */
export const omitDeletedContracts = (
  removal: MemberRemoval,
  contracts: readonly FamilyContract[],
): MemberRemoval => ({
  ...removal,
  contracts: removal.contracts.filter((former) => findCounterpart(former, contracts)),
})

/** Compares the ID numbers. The names only count if the former member had no number. */
const isSameMember = (member: FamilyMember, formerMember: FamilyMember): boolean =>
  isSamePerson(formerMember.certNumId ? member : { residentName: member.residentName }, formerMember)

/** Finds the removed member among those who were added after the removal. */
function findReaddedMember(
  members: readonly FamilyMember[],
  { member, others }: MemberRemoval,
): FamilyMember | undefined {
  const unmatchedMembers = [...others]
  const addedMembers = members.filter((one) => {
    const position = unmatchedMembers.findIndex((other) => isSameMember(one, other))
    if (position >= 0) unmatchedMembers.splice(position, 1)
    return position < 0
  })
  return addedMembers.find((one) => isSameMember(one, member))
}

/**
 * Returns the household with the member's former data, position and contract lines, or undefined if the member wasn't
 * added again. Contracts that were signed since the removal don't change.
 */
export function restoreMember(
  household: MembersAndContracts,
  removal: MemberRemoval,
): MembersAndContracts | undefined {
  const { headCertNum, familyMemberList, contractFormList } = household
  const readdedMember = findReaddedMember(familyMemberList, removal)
  if (!readdedMember) return undefined
  const enteredValues = Object.fromEntries(
    Object.entries(readdedMember).filter(([, value]) => !isBlank(value)),
  )
  if (isSameIdNumber(readdedMember.certNumId, headCertNum))
    enteredValues.relationship = HEAD_OF_HOUSEHOLD_CODE
  const formerLines = removal.contracts.map((former) => {
    const line = findMemberLine(former, removal)
    const position = line ? former.contractItemList.indexOf(line) : 0
    return { currentContract: findCounterpart(former, contractFormList), position, line }
  })
  return {
    familyMemberList: familyMemberList
      .filter((one) => one !== readdedMember)
      .toSpliced(removal.position, 0, { ...removal.member, ...enteredValues }),
    contractFormList: contractFormList.map((contract) => {
      const { position = 0, line } =
        formerLines.find(({ currentContract: known }) => known === contract) ?? {}
      const { contractItemList } = contract
      return line
        ? { ...contract, contractItemList: contractItemList.toSpliced(position, 0, line) }
        : contract
    }),
  }
}
