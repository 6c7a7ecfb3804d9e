/**
 * Households with their members and family contracts. A row's column `data` contains the whole record. Keys that aren't
 * declared here come from the server and are sent back unchanged.
 */
import { parseTime } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { joinNames } from '@/common/text'
import { toRecords, toText } from '@/common/values'
import type { BusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { createEmptyTexts } from './blank'
import { omitTerminatedContracts } from './signing-states'
import { parseRecord, type StoredRecord } from './stored-record'

export interface FamilyMember extends StoredRecord {
  residentName?: string
  certNumId?: string
  sex?: string
  /** A code of `relationshipList`: how the member is related to the head of the household. */
  relationship?: string
  infoNum?: string
  /** Codes of population classes, separated by commas. */
  popClass?: string
}

/** A line in a family contract, which applies to one member. */
export interface ContractLine extends StoredRecord {
  residentName?: string
  certNumId?: string
  infoNum?: string
  /** "y" if the member signs. */
  signFlag?: string
  popClass?: string
  /** Codes of service items, separated by commas. */
  serverPackageItems?: string
}

export interface FamilyContract extends StoredRecord {
  /** Set by the server. A contract without it was signed on this device and never uploaded. */
  no?: string
  signaTime?: string
  validTermYear?: string
  contractItemList: ContractLine[]
}

export interface Household extends StoredRecord {
  headResidentName?: string
  headCertNum?: string
  /** Set by the server when it accepts the household. */
  houseNum?: string
  familyMemberList: FamilyMember[]
  contractFormList: FamilyContract[]
}

/** Finds households whose head has the ID number ?1. */
export const HOUSEHOLD_HEAD_CONDITION = buildResidentCondition('?1', 'headCertNum')

/** Finds households to which the resident with the ID number ?1 belongs. */
export const HOUSEHOLD_MEMBER_CONDITION = `id IN (SELECT familyId FROM familyMember WHERE ${buildResidentCondition()})`

/** Returns the condition for rows about the resident. A household is about each of its members. */
export const buildAboutResidentCondition = ({ headKey }: BusinessTable): string =>
  headKey ? HOUSEHOLD_MEMBER_CONDITION : buildResidentCondition()

/**
 * Returns the names of the heads of all households to which the resident belongs, such as "王伟、李强", except that of
 * `excludedHouseholdId`.
 */
export async function findHouseholdHeadNames(
  certNumId: unknown,
  excludedHouseholdId?: unknown,
): Promise<string> {
  const rows = await sqlModel<{ headResidentName: string | null }>(
    `SELECT headResidentName FROM familyFile WHERE ${HOUSEHOLD_MEMBER_CONDITION} AND id IS NOT ?2 AND ${notDeletedCondition()}`,
    [certNumId, excludedHouseholdId],
  )
  return [...new Set(rows.map(({ headResidentName }) => headResidentName || '另一'))].join('、')
}

/** Returns a message that names the resident's household, or undefined if there is none. */
export async function describeHouseholdMembership(certNumId: unknown): Promise<string | undefined> {
  const headNames = await findHouseholdHeadNames(certNumId)
  return headNames ? `该居民是${headNames}家的成员，请从户主打开家庭档案和签约` : undefined
}

/** Compares the ID numbers, or the names if neither member has a number. */
export const isSamePerson = (first: FamilyMember, second: FamilyMember): boolean =>
  first.certNumId || second.certNumId
    ? isSameIdNumber(first.certNumId, second.certNumId)
    : !!first.residentName && first.residentName === second.residentName

/** The code in `relationshipList` for the head of the household. */
export const HEAD_OF_HOUSEHOLD_CODE = '02'

/**
 * Returns the members with another head of the household. Clears the relation of the former head, because only the
 * doctor knows it. If the new head was the head once before, `formerMembers` are the members of that time, and their
 * relations are restored.
 */
export const withHouseholdHead = (
  members: readonly FamilyMember[],
  certNumId: string,
  formerMembers: readonly FamilyMember[] = [],
): FamilyMember[] =>
  members.map((member) => {
    const formerMember = formerMembers.find((former) => isSameIdNumber(former.certNumId, member.certNumId))
    if (formerMember) return { ...member, relationship: formerMember.relationship }
    if (isSameIdNumber(member.certNumId, certNumId))
      return { ...member, relationship: HEAD_OF_HOUSEHOLD_CODE }
    return member.relationship === HEAD_OF_HOUSEHOLD_CODE ? { ...member, relationship: '' } : member
  })

/** Keeps only the head in `headCertNum` if a merged household has two, one from each version. */
export function ensureSingleHead(household: StoredRecord): StoredRecord {
  const members = toRecords<FamilyMember>(household.familyMemberList)
  const heads = members.filter(({ relationship }) => relationship === HEAD_OF_HOUSEHOLD_CODE)
  const headIdNumber = toText(household.headCertNum)
  const isHeadAmongMembers = members.some(({ certNumId }) => isSameIdNumber(certNumId, headIdNumber))
  return heads.length > 1 && isHeadAmongMembers
    ? { ...household, familyMemberList: withHouseholdHead(members, headIdNumber) }
    : household
}

/** Tells the server that a household, member or contract was changed on a device. */
export const CHANGED_LOCALLY_STATE = '2'

export const blankMember = createEmptyTexts(
  'residentName',
  'certNumId',
  'sex',
  'relationshipName',
  'relationship',
  'modState',
)

export const blankHousehold = {
  ...createEmptyTexts(
    'signingFamNo',
    'houseNum',
    'headResidentName',
    'headCertNum',
    'familyPhone',
    'familyMemNumber',
  ),
  ...createEmptyTexts(
    'currentPopulation',
    'perMonthIncome',
    'resAddr',
    'detailAddr',
    'divisionId',
    'divisionName',
  ),
  ...createEmptyTexts(
    'housingArea',
    'financialSituation',
    'povertyType',
    'famAddrNo',
    'fuelType',
    'kitchExhaustEquip',
  ),
  ...createEmptyTexts(
    'drnkWater',
    'toiletType',
    'poultryCorral',
    'remark',
    'signingStatus',
    'infoModStat',
    'modState',
  ),
  familyMemberList: [blankMember],
  contractFormList: [],
}

export const normalizeFamilyContractFormList = (contracts: unknown): FamilyContract[] =>
  toRecords(contracts).map((contract) => ({
    ...contract,
    contractItemList: toRecords(contract.contractItemList),
  }))

/** Returns undefined if the household is damaged, because it must not count as a household without members. */
export function parseHousehold(data: unknown): Household | undefined {
  const parsedHousehold = parseRecord(data)
  return (
    parsedHousehold && {
      ...parsedHousehold,
      familyMemberList: toRecords<FamilyMember>(parsedHousehold.familyMemberList),
      contractFormList: normalizeFamilyContractFormList(parsedHousehold.contractFormList),
    }
  )
}

/** Returns each member's name and relation to the head, such as "王秀英@02，李强@10". */
export function buildFamilySignMembersText(members: unknown): string {
  if (!Array.isArray(members)) return ''
  return members.map((member) => `${member?.residentName ?? ''}@${member?.relationship ?? ''}`).join('，')
}

/** Parses the text that `buildFamilySignMembersText` returns. */
export const parseFamilySignMemberText = (
  members: unknown,
): { residentName: string; relationshipCode: string }[] =>
  String(members ?? '')
    .split('，')
    .map((member) => member.trim())
    .filter(Boolean)
    .map((member) => {
      const [residentName = '', ...code] = member.split('@')
      return { residentName: residentName.trim(), relationshipCode: code.join('@').trim() }
    })

/** Whether the contract was signed or corrected on this device, and the server hasn't numbered it yet. */
export const isUnsentContract = ({ modStat, no }: FamilyContract): boolean =>
  modStat === CHANGED_LOCALLY_STATE && !no

const parseUtcTime = (value: unknown) => parseTime(value, 'utc') ?? Number.NaN

/** Returns the contract that was signed last, or the first one if none has a valid date. */
export function findLatestFamilyContractForm(contracts: unknown): StoredRecord | undefined {
  return toRecords(contracts).reduce<StoredRecord | undefined>((latestContract, contract) => {
    if (!latestContract) return contract
    const signingTime = parseUtcTime(contract.signaTime)
    const isSignedLater =
      signingTime > parseUtcTime(latestContract.signaTime) ||
      (!Number.isNaN(signingTime) && Number.isNaN(parseUtcTime(latestContract.signaTime)))
    return isSignedLater ? contract : latestContract
  }, undefined)
}

/** Returns the time at which the latest contract ends, or 0 without one. Terminated contracts don't count. */
export const resolveFamilyContractLatestTermEndTimestamp = (contracts: unknown): number =>
  parseUtcTime(findLatestFamilyContractForm(omitTerminatedContracts(contracts))?.validTermYear) || 0

const hasSameArchiveNumber = ({ infoNum }: FamilyMember, line: ContractLine): boolean =>
  Boolean(infoNum) && toText(line.infoNum) === toText(infoNum)

/**
 * Finds the member's line by the archive number, because names can be corrected or shared. The names are compared if the
 * member or the line has no archive number yet.
 */
function findMemberLine(member: FamilyMember, lines: readonly ContractLine[]): ContractLine | undefined {
  const linesWithSameName = lines.filter(
    ({ infoNum, residentName }) => residentName === member.residentName && (!infoNum || !member.infoNum),
  )
  return (
    lines.find((line) => hasSameArchiveNumber(member, line)) ??
    linesWithSameName.find(({ infoNum }) => !infoNum) ??
    linesWithSameName[0]
  )
}

/**
 * Assigns each contract line to one member. Members with a matching archive number come first, so that no other member
 * with the same name gets their line.
 */
export function mapContractLinesToMembers(
  lines: readonly ContractLine[],
  members: readonly FamilyMember[],
): Map<ContractLine, FamilyMember> {
  const membersByLine = new Map<ContractLine, FamilyMember>()
  const hasLineWithSameArchiveNumber = (member: FamilyMember) =>
    lines.some((line) => hasSameArchiveNumber(member, line))
  for (const member of [
    ...members.filter(hasLineWithSameArchiveNumber),
    ...members.filter((member) => !hasLineWithSameArchiveNumber(member)),
  ]) {
    const memberLine = findMemberLine(
      member,
      lines.filter((line) => !membersByLine.has(line)),
    )
    if (memberLine) membersByLine.set(memberLine, member)
  }
  return membersByLine
}

const getMemberIdentifiers = ({ certNumId, residentName }: StoredRecord): string[] =>
  [certNumId, residentName].map((identifier) => String(identifier ?? '').trim()).filter(Boolean)

/** Returns the members that aren't in the other list. The same ID number or the same name is enough for a match. */
export function findMissingMembers(members: unknown, otherMembers: unknown): StoredRecord[] {
  const otherIdentifiers = new Set(toRecords(otherMembers).flatMap(getMemberIdentifiers))
  return toRecords(members).filter((member) => {
    const identifiers = getMemberIdentifiers(member)
    return identifiers.length > 0 && !identifiers.some((identifier) => otherIdentifiers.has(identifier))
  })
}

/** Returns false if one of the lists has neither names nor ID numbers, because it can't be compared. */
export function haveNoCommonMember(members: unknown, otherMembers: unknown): boolean {
  const [identifiers, otherIdentifiers] = [members, otherMembers].map((people) =>
    toRecords(people).flatMap(getMemberIdentifiers),
  )
  return (
    identifiers!.length > 0 &&
    otherIdentifiers!.length > 0 &&
    !identifiers!.some((identifier) => otherIdentifiers!.includes(identifier))
  )
}

/** Returns the names of the missing members, such as "张三、李四". */
export function resolveFamilyMemberMissingNames(members: unknown, otherMembers: unknown, limit = 8): string {
  const missingMembers = findMissingMembers(members, otherMembers)
  return joinNames(
    [...new Set(missingMembers.map(({ residentName }) => toText(residentName) || '未命名成员'))],
    limit,
  )
}
