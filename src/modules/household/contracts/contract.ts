/** Creates a household's next contract, merges corrections into its contracts, and defines the contract form. */
import { parseDay, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { toRecords, toText } from '@/common/values'
import { copyLastContract, isNewerPhoneNumber } from '@/contracts/next-contract'
import {
  getPopulationClassNames,
  getSelectedServiceNames,
  getServiceNames,
  mergeFamilySigningMemberPopClassWithProfile,
  sanitizeFamilySigningSelectedServiceNumbers,
} from '@/contracts/service-items'
import { getTeamOptions } from '@/contracts/teams'
import { addYears, contractEndField, createEndDateHandler, getTermOptions } from '@/contracts/terms'
import { required, type ValidationRules } from '@/forms/checks'
import type { FieldHandler, FormDefinition } from '@/forms/types'
import { contractFormData, contractItemData } from '@/records/contracts'
import {
  type ContractLine,
  type FamilyContract,
  type FamilyMember,
  findLatestFamilyContractForm,
  type Household,
  mapContractLinesToMembers,
} from '@/records/household'
import { findCounterpart } from '@/records/merge'
import { withCurrentNames } from '@/records/resident-names'
import { omitTerminatedContracts } from '@/records/signing-states'
import { mergeEdit } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored-record'
import type { MemberArchives } from '../members/archives'

const toMidnight = (day: string) => day && `${day} 00:00:00`

/** Returns the lines with the members' current names and classes. Members without a line get a new one. */
function getLinesForMembers(
  { familyMemberList }: Household,
  lines: readonly ContractLine[],
  archives: MemberArchives,
): ContractLine[] {
  const linesWithMembers = [...mapContractLinesToMembers(lines, familyMemberList)]
  const updatedLines = new Map<ContractLine, ContractLine>()
  const addedLines: ContractLine[] = []
  for (const member of familyMemberList) {
    const existingLine = linesWithMembers.find(([, owner]) => owner === member)?.[0]
    const popClass = mergeFamilySigningMemberPopClassWithProfile(
      existingLine?.popClass ?? '',
      archives.archiveOf(member)?.specPopClass,
    )
    const line = {
      ...(existingLine ?? { ...contractItemData, signFlag: member.signFlag ?? '' }),
      residentName: toText(member.residentName),
      infoNum: toText(member.infoNum),
      popClass,
      popClassName: getPopulationClassNames(popClass).join(','),
    } as ContractLine
    if (existingLine) updatedLines.set(existingLine, line)
    else addedLines.push(line)
  }
  return [...lines.map((line) => updatedLines.get(line) ?? line), ...addedLines]
}

export const endsAfterThisYear = (end: unknown): boolean => {
  const year = parseDay(end).slice(0, 4)
  return year > today().slice(0, 4)
}

/** Adds the head to the members, because `familyMemberList` may lack the head. */
const getMembersAndHead = ({
  headResidentName,
  headCertNum,
  familyMemberList,
}: Household): FamilyMember[] => [
  ...familyMemberList,
  { residentName: headResidentName, certNumId: headCertNum },
]

/**
 * Copies the last contract, with the household's current address and newer telephone numbers. Leaves out the contractor
 * and party B if they no longer belong to the household.
 */
function createRenewedContract(
  lastContract: StoredRecord,
  household: Household,
  { archiveOf }: MemberArchives,
  headArchive?: StoredRecord,
): StoredRecord {
  // A contract without an ID number was signed by the head.
  const certNumId = lastContract.certNumId || household.headCertNum
  // Names may have been corrected since the last contract.
  const getCurrentName = (residentName: unknown) => withCurrentNames({ residentName, certNumId }).residentName
  const [contractor, partybName] = [lastContract.contractor, lastContract.partybName].map(getCurrentName)
  const findMembersByName = (name: unknown) =>
    getMembersAndHead(household).filter(
      ({ residentName }) => normalizeName(residentName) === normalizeName(name),
    )
  const namesakes = findMembersByName(contractor)
  // Earlier versions of the application could store the ID number of a former contractor. Then the name decides.
  const contractorMember = namesakes.find((one) => isSameIdNumber(one.certNumId, certNumId)) ?? namesakes[0]
  const contractorArchive = contractorMember && archiveOf(contractorMember)
  const earlierContracts = household.contractFormList.filter((contract) => contract !== lastContract)
  const { familyPhone } = household
  const hasNewerFamilyPhone = [household.handeTime, headArchive?.lastTime].some((time) =>
    isNewerPhoneNumber(familyPhone, time, lastContract, earlierContracts),
  )
  return {
    ...copyLastContract(lastContract),
    ...(hasNewerFamilyPhone && { familyPhone }),
    ...(contractorArchive &&
      isNewerPhoneNumber(
        contractorArchive.phoneNum,
        contractorArchive.lastTime,
        lastContract,
        earlierContracts,
      ) && { phoneNum: contractorArchive.phoneNum }),
    contractor: contractorMember ? contractor : '',
    certNumId: toText(contractorMember?.certNumId),
    infoNum: toText(contractorMember?.infoNum),
    partybName: findMembersByName(partybName).length ? partybName : '',
    divisionId: toText(household.divisionId),
    homeAddress: toText(household.detailAddr || lastContract.homeAddress),
    signingFamQuatity: 0,
  }
}

/** Removes services that no package contains any more, and updates the names of the others. */
function omitOutdatedServices(line: ContractLine): ContractLine {
  const { serverPackageItems } = line
  if (!serverPackageItems || !getServiceNames().size) return line
  return {
    ...line,
    serverPackageItems: sanitizeFamilySigningSelectedServiceNumbers(serverPackageItems).join(','),
    serverPackageItemNames: getSelectedServiceNames(serverPackageItems).join('\n'),
  }
}

/**
 * Prefills the next contract from the last one. It starts when the last one ends, or today if that is later. Returns
 * undefined if the last one ends after this year.
 */
export function createNextContract(
  household: Household,
  archives: MemberArchives,
): FamilyContract | undefined {
  const { contractFormList } = household
  const latestContract = findLatestFamilyContractForm(contractFormList)
  const latestValidContract = findLatestFamilyContractForm(omitTerminatedContracts(contractFormList))
  if (endsAfterThisYear(latestValidContract?.validTermYear)) return undefined
  // A terminated contract can have been replaced on the same day. Then the valid one is copied.
  const contractToCopy =
    latestValidContract && parseDay(latestValidContract.signaTime) === parseDay(latestContract?.signaTime)
      ? latestValidContract
      : latestContract
  const headArchive = archives.archiveOf({ certNumId: household.headCertNum })
  const { no: _no, ...newContract }: StoredRecord = contractToCopy
    ? createRenewedContract(contractToCopy, household, archives, headArchive)
    : {
        ...contractFormData,
        contractor: toText(household.headResidentName),
        partybName: toText(household.headResidentName),
        familyPhone: toText(household.familyPhone),
        phoneNum: toText(headArchive?.phoneNum),
      }
  const lines = toRecords<ContractLine>(newContract.contractItemList)
  const membersByLine = mapContractLinesToMembers(lines, getMembersAndHead(household))
  const newLines = lines.map((line) => {
    // Resets the identifiers. Otherwise the server would take the copy for a line of the last contract.
    const copiedLine = { ...omitOutdatedServices(line), id: 0, contractorId: 0 }
    // People who have left the household don't sign the new contract.
    return membersByLine.has(line) ? copiedLine : { ...copiedLine, signFlag: 'n' }
  })
  const signaTime = toMidnight([today(), parseDay(latestValidContract?.validTermYear)].sort().at(-1)!)
  return {
    ...newContract,
    id: 0,
    houseNum: toText(newContract.houseNum) || toText(household.houseNum),
    contractItemList: getLinesForMembers(household, newLines, archives),
    validTerm: '1',
    signaTime,
    validTermYear: toMidnight(addYears(signaTime, 1)),
  }
}

/**
 * Merges the correction into the list, because a synchronisation may have changed the contract since the doctor opened
 * it.
 */
export function replaceContract(
  contracts: readonly FamilyContract[],
  correctedContract: FamilyContract,
  formerContract: FamilyContract,
): FamilyContract[] {
  const currentContract = findCounterpart(formerContract, contracts)
  if (!currentContract) return [correctedContract, ...contracts]
  const mergedContract = mergeEdit(
    { read: formerContract, shown: formerContract, now: correctedContract },
    currentContract,
  ) as FamilyContract
  return contracts.map((one) => (one === currentContract ? mergedContract : one))
}

const updateEndDate = createEndDateHandler((form) => {
  const { signaTime, validTerm } = form.record
  if (signaTime && validTerm) form.fill({ validTermYear: toMidnight(addYears(signaTime, validTerm)) })
})

/** The date input returns a day, but contracts store its midnight. */
const onStartDateChange: FieldHandler = (form, value, formerValues) => {
  form.fill({ signaTime: toMidnight(parseDay(value)) })
  updateEndDate(form, value, { signaTime: toMidnight(parseDay(formerValues?.signaTime)) })
}

export const createFamilyContractForm = (selectTeam: FieldHandler): FormDefinition => ({
  cards: [
    {
      title: '签约基础信息',
      fields: [
        { kind: 'slot', label: '签约代表', name: 'contractor', key: 'contractor', marked: true },
        { kind: 'text', label: '家庭电话', key: 'familyPhone' },
        { kind: 'text', label: '手机号码', key: 'phoneNum' },
        {
          kind: 'select',
          label: '签约团队',
          key: 'signingTeamNo',
          options: getTeamOptions,
          searchable: true,
          marked: true,
          on: { change: selectTeam },
        },
        { kind: 'slot', label: '签约医生', name: 'doctor', key: 'contractDocId', marked: true },
        { kind: 'text', label: '签约团队联系电话', key: 'teamMobile' },
        { kind: 'text', label: '甲方确认', key: 'assesDocName', marked: true },
        { kind: 'slot', label: '乙方确认', name: 'partyB', key: 'partybName', marked: true },
      ],
    },
    {
      title: '家庭成员',
      fields: [{ kind: 'slot', label: '签约成员', name: 'lines', key: 'contractItemList', wide: true }],
    },
    {
      title: '签署情况',
      fields: [
        {
          kind: 'date',
          label: '签约日期',
          key: 'signaTime',
          marked: true,
          on: { change: onStartDateChange },
        },
        {
          kind: 'choice',
          label: '签约年限',
          key: 'validTerm',
          options: getTermOptions,
          marked: true,
          on: { change: updateEndDate },
        },
        contractEndField,
      ],
    },
  ],
})

export const familyContractRules: ValidationRules = {
  contractor: required('签约代表不能为空'),
  signingTeamNo: required('签约团队不能为空'),
  contractDocId: required('签约医生不能为空'),
  assesDocName: required('甲方确认不能为空'),
  partybName: required('乙方确认不能为空'),
  signaTime: required('签约日期不能为空'),
  validTerm: required('签约年限不能为空'),
  validTermYear: required('到期日期不能为空'),
}

/** Returns an error message, or an empty text. */
export function validateContractLines(lines: readonly ContractLine[]): string {
  const signingLines = lines.filter(({ signFlag }) => signFlag === 'y')
  if (!signingLines.length) return '请至少选择一名家庭成员进行签约'
  const lineWithoutServices = signingLines.find(({ serverPackageItems }) => !serverPackageItems)
  return lineWithoutServices ? `成员【${lineWithoutServices.residentName}】已开启签约，但尚未选择服务包` : ''
}

/** Returns a text such as "2024-03-01 至 2025-03-01". */
export function formatFamilyContractSigningPeriod(start: unknown, end: unknown): string {
  const days = [start, end].map(parseDay)
  return days.some(Boolean) ? days.join(' 至 ') : ''
}
