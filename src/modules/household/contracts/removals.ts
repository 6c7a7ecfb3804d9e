/** Members who leave a household, and who come back because they were taken out by mistake. */
import { isSameIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import {
  type ContractLine,
  type FamilyContract,
  type FamilyMember,
  HEAD_OF_HOUSEHOLD_CODE,
  type Household,
  isSamePerson,
  mapLinesToMembers,
} from '@/records/household'
import { findCounterpart } from '@/records/join'

/**
 * Who has left, whom the household still had, and the contracts as they were until then. Lines of namesakes may be told
 * apart by their order alone, so it is known where the member stood among the others.
 */
export interface Removal {
  member: FamilyMember
  position: number
  others: readonly FamilyMember[]
  contracts: readonly FamilyContract[]
}

type People = Pick<Household, 'headCertNum' | 'familyMemberList' | 'contractFormList'>

function lineIn(
  { contractItemList }: FamilyContract,
  { member, position, others }: Removal,
): ContractLine | undefined {
  // Whoever was listed twice is still there.
  const isStillThere = others.some(({ certNumId }) => isSameIdNumber(certNumId, member.certNumId))
  const members = others.toSpliced(isStillThere ? others.length : position, 0, member)
  return [...mapLinesToMembers(contractItemList, members)].find(([, owner]) => owner === member)?.[0]
}

/** Without the lines of the member who has left. */
export const removeMemberLines = (removal: Removal): FamilyContract[] =>
  removal.contracts.map((contract) => {
    const own = lineIn(contract, removal)
    return { ...contract, contractItemList: contract.contractItemList.filter((line) => line !== own) }
  })

/** Before another contract is signed, for which one that was deleted could be taken later. */
export const omitDeletedContracts = (removal: Removal, contracts: readonly FamilyContract[]): Removal => ({
  ...removal,
  contracts: removal.contracts.filter((former) => findCounterpart(former, contracts)),
})

/** A namesake is somebody else, unless nobody knew a number. */
const isStill = (one: FamilyMember, former: FamilyMember): boolean =>
  isSamePerson(former.certNumId ? one : { residentName: one.residentName }, former)

/** Whoever was there all along doesn't return. */
function findBack(members: readonly FamilyMember[], { member, others }: Removal): FamilyMember | undefined {
  const there = [...others]
  const added = members.filter((one) => {
    const known = there.findIndex((other) => isStill(one, other))
    if (known >= 0) there.splice(known, 1)
    return known < 0
  })
  return added.find((one) => isStill(one, member))
}

/**
 * The household with all that it had of a member who is there again, but with nothing in contracts that were signed since.
 * Nothing when the member isn't back.
 */
export function restoreMember(household: People, removal: Removal): People | undefined {
  const { headCertNum, familyMemberList, contractFormList } = household
  const now = findBack(familyMemberList, removal)
  if (!now) return undefined
  const given = Object.fromEntries(Object.entries(now).filter(([, value]) => !isBlank(value)))
  if (isSameIdNumber(now.certNumId, headCertNum)) given.relationship = HEAD_OF_HOUSEHOLD_CODE
  const lines = removal.contracts.map((former) => {
    const line = lineIn(former, removal)
    const position = line ? former.contractItemList.indexOf(line) : 0
    return { known: findCounterpart(former, contractFormList), position, line }
  })
  return {
    familyMemberList: familyMemberList
      .filter((one) => one !== now)
      .toSpliced(removal.position, 0, { ...removal.member, ...given }),
    contractFormList: contractFormList.map((contract) => {
      const { position = 0, line } = lines.find(({ known }) => known === contract) ?? {}
      const { contractItemList } = contract
      return line
        ? { ...contract, contractItemList: contractItemList.toSpliced(position, 0, line) }
        : contract
    }),
  }
}
