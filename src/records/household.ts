/**
 * A household: its people and its contracts with the family doctors. The row's column `data` holds the whole record;
 * fields that are not named here came from the server and go back to it as they are.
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
import { parseRecord, type StoredRecord } from './stored'

export interface FamilyMember extends StoredRecord {
  residentName?: string
  certNumId?: string
  sex?: string
  /** To the head of the household, a code of the dictionary of relations. */
  relationship?: string
  infoNum?: string
  /** Classes of the population, joined by commas. */
  popClass?: string
}

/** What one member has agreed on in a contract. */
export interface ContractLine extends StoredRecord {
  residentName?: string
  certNumId?: string
  infoNum?: string
  /** "y" when the member signs. */
  signFlag?: string
  popClass?: string
  /** Numbers of service items, joined by commas. */
  serverPackageItems?: string
}

export interface FamilyContract extends StoredRecord {
  /** Given by the server; a contract without one was signed here and never uploaded. */
  no?: string
  signaTime?: string
  validTermYear?: string
  contractItemList: ContractLine[]
}

export interface Household extends StoredRecord {
  headResidentName?: string
  headCertNum?: string
  /** Empty until the server has taken the household in. */
  houseNum?: string
  familyMemberList: FamilyMember[]
  contractFormList: FamilyContract[]
}

/** For queries: the resident with this ID number heads the household. An empty number names nobody. */
export const HOUSEHOLD_HEAD_CONDITION = buildResidentCondition('?1', 'headCertNum')

/** They belong to the household. */
export const HOUSEHOLD_MEMBER_CONDITION = `id IN (SELECT familyId FROM familyMember WHERE ${buildResidentCondition()})`

/** Whether a row of this table is about the resident. A household is about each of its people. */
export const buildAboutResidentCondition = ({ headKey }: BusinessTable): string =>
  headKey ? HOUSEHOLD_MEMBER_CONDITION : buildResidentCondition()

/** Who heads the households to which the resident belongs, by name: "王伟、李强". `except` is the row of one of them. */
export async function findHouseholdHeadNames(certNumId: unknown, except?: unknown): Promise<string> {
  const rows = await sqlModel<{ headResidentName: string | null }>(
    `SELECT headResidentName FROM familyFile WHERE ${HOUSEHOLD_MEMBER_CONDITION} AND id IS NOT ?2 AND ${notDeletedCondition()}`,
    [certNumId, except],
  )
  return [...new Set(rows.map(({ headResidentName }) => headResidentName || '另一'))].join('、')
}

/** Said of a resident who heads no household; nothing when they belong to none. */
export async function describeMembership(certNumId: unknown): Promise<string | undefined> {
  const heads = await findHouseholdHeadNames(certNumId)
  return heads ? `该居民是${heads}家的成员，请从户主打开家庭档案和签约` : undefined
}

/** Whoever has no ID number is known by the name. */
export const isSamePerson = (one: FamilyMember, other: FamilyMember): boolean =>
  one.certNumId || other.certNumId
    ? isSameIdNumber(one.certNumId, other.certNumId)
    : !!one.residentName && one.residentName === other.residentName

/** The head of the household, among the codes of relations. */
export const HEAD_OF_HOUSEHOLD_CODE = '02'

/**
 * Marks the new head. What the former one is to them, and the others, only the doctor knows. Whoever was the head before
 * finds all as it was then.
 */
export const setHouseholdHead = (
  members: readonly FamilyMember[],
  certNumId: string,
  before: readonly FamilyMember[] = [],
): FamilyMember[] =>
  members.map((member) => {
    const known = before.find((one) => isSameIdNumber(one.certNumId, member.certNumId))
    if (known) return { ...member, relationship: known.relationship }
    if (isSameIdNumber(member.certNumId, certNumId))
      return { ...member, relationship: HEAD_OF_HOUSEHOLD_CODE }
    return member.relationship === HEAD_OF_HOUSEHOLD_CODE ? { ...member, relationship: '' } : member
  })

/**
 * Two versions of a household may each have a head of their own. The one whom it names is the head, unless that is none
 * of its people.
 */
export function ensureSingleHead(household: StoredRecord): StoredRecord {
  const members = toRecords<FamilyMember>(household.familyMemberList)
  const heads = members.filter(({ relationship }) => relationship === HEAD_OF_HOUSEHOLD_CODE)
  const head = toText(household.headCertNum)
  const isKnown = members.some(({ certNumId }) => isSameIdNumber(certNumId, head))
  return heads.length > 1 && isKnown
    ? { ...household, familyMemberList: setHouseholdHead(members, head) }
    : household
}

/** Marks households, members and contracts for the server when a device has changed them. */
export const CHANGED_LOCALLY = '2'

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

/** Nothing when the household can't be read: an unreadable one must not be taken for an empty one. */
export function parseHousehold(data: unknown): Household | undefined {
  const household = parseRecord(data)
  return (
    household && {
      ...household,
      familyMemberList: toRecords<FamilyMember>(household.familyMemberList),
      contractFormList: normalizeFamilyContractFormList(household.contractFormList),
    }
  )
}

/** "王秀英@02，李强@10": each member's name and relationship to the head. */
export function buildFamilySignMembersText(members: unknown): string {
  if (!Array.isArray(members)) return ''
  return members.map((member) => `${member?.residentName ?? ''}@${member?.relationship ?? ''}`).join('，')
}

/** Reads that text back. */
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

/** Signed or corrected here, and unknown to the server. */
export const isUnsentContract = ({ modStat, no }: FamilyContract): boolean =>
  modStat === CHANGED_LOCALLY && !no

const timeOf = (value: unknown) => parseTime(value, 'utc') ?? Number.NaN

/** The contract that was signed last; the first one when nobody knows when they were signed. */
export function findLatestFamilyContractForm(contracts: unknown): StoredRecord | undefined {
  return toRecords(contracts).reduce<StoredRecord | undefined>((latest, contract) => {
    if (!latest) return contract
    const signed = timeOf(contract.signaTime)
    const isLater =
      signed > timeOf(latest.signaTime) || (!Number.isNaN(signed) && Number.isNaN(timeOf(latest.signaTime)))
    return isLater ? contract : latest
  }, undefined)
}

/** When the household's latest contract ends, 0 when there is none. */
export const resolveFamilyContractLatestTermEndTimestamp = (contracts: unknown): number =>
  timeOf(findLatestFamilyContractForm(omitTerminatedContracts(contracts))?.validTermYear) || 0

const isNumbered = ({ infoNum }: FamilyMember, line: ContractLine): boolean =>
  Boolean(infoNum) && toText(line.infoNum) === toText(infoNum)

/**
 * The line of each member: by the number of the archive, which a corrected name doesn't change and namesakes don't
 * share; by the name where there is none, as for somebody whose archive was never uploaded.
 */
function lineOf(member: FamilyMember, lines: readonly ContractLine[]): ContractLine | undefined {
  const named = lines.filter(
    ({ infoNum, residentName }) => residentName === member.residentName && (!infoNum || !member.infoNum),
  )
  return lines.find((line) => isNumbered(member, line)) ?? named.find(({ infoNum }) => !infoNum) ?? named[0]
}

/** Whose line each one is. Nobody has the line of a namesake. */
export function mapLinesToMembers(
  lines: readonly ContractLine[],
  members: readonly FamilyMember[],
): Map<ContractLine, FamilyMember> {
  const owners = new Map<ContractLine, FamilyMember>()
  const isKnown = (member: FamilyMember) => lines.some((line) => isNumbered(member, line))
  for (const member of [...members.filter(isKnown), ...members.filter((member) => !isKnown(member))]) {
    const own = lineOf(
      member,
      lines.filter((line) => !owners.has(line)),
    )
    if (own) owners.set(own, member)
  }
  return owners
}

const marksOf = ({ certNumId, residentName }: StoredRecord): string[] =>
  [certNumId, residentName].map((mark) => String(mark ?? '').trim()).filter(Boolean)

/** The people of the first list whom the second lacks. Whoever is there has the same number or name. */
export function findMissingMembers(members: unknown, otherMembers: unknown): StoredRecord[] {
  const present = new Set(toRecords(otherMembers).flatMap(marksOf))
  return toRecords(members).filter((member) => {
    const marks = marksOf(member)
    return marks.length > 0 && !marks.some((mark) => present.has(mark))
  })
}

/** Whether two households have nobody in common. Of one whose people have neither number nor name nobody can tell. */
export function haveNoCommonMember(members: unknown, otherMembers: unknown): boolean {
  const [own, theirs] = [members, otherMembers].map((people) => toRecords(people).flatMap(marksOf))
  return own!.length > 0 && theirs!.length > 0 && !own!.some((mark) => theirs!.includes(mark))
}

/** Their names: "张三、李四". */
export function resolveFamilyMemberMissingNames(members: unknown, otherMembers: unknown, limit = 8): string {
  const missing = findMissingMembers(members, otherMembers)
  return joinNames(
    [...new Set(missing.map(({ residentName }) => toText(residentName) || '未命名成员'))],
    limit,
  )
}
