/** A household's contracts with its family doctors: a new one, its lines for the members, and what it demands. */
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
  mapLinesToMembers,
} from '@/records/household'
import { findCounterpart } from '@/records/join'
import { withCurrentNames } from '@/records/people'
import { omitTerminatedContracts } from '@/records/signing-states'
import { mergeEdit } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'
import type { MemberArchives } from '../members/archives'

const midnight = (day: string) => day && `${day} 00:00:00`

/** The lines that are there, for the members as they are now, and new ones for members without a line. */
function linesFor(
  { familyMemberList }: Household,
  lines: readonly ContractLine[],
  archives: MemberArchives,
): ContractLine[] {
  const owners = [...mapLinesToMembers(lines, familyMemberList)]
  const renewed = new Map<ContractLine, ContractLine>()
  const added: ContractLine[] = []
  for (const member of familyMemberList) {
    const known = owners.find(([, owner]) => owner === member)?.[0]
    const popClass = mergeFamilySigningMemberPopClassWithProfile(
      known?.popClass ?? '',
      archives.archiveOf(member)?.specPopClass,
    )
    const line = {
      ...(known ?? { ...contractItemData, signFlag: member.signFlag ?? '' }),
      residentName: toText(member.residentName),
      infoNum: toText(member.infoNum),
      popClass,
      popClassName: getPopulationClassNames(popClass).join(','),
    } as ContractLine
    if (known) renewed.set(known, line)
    else added.push(line)
  }
  return [...lines.map((line) => renewed.get(line) ?? line), ...added]
}

export const endsInLaterYear = (end: unknown): boolean => {
  const year = parseDay(end).slice(0, 4)
  return year > today().slice(0, 4)
}

/** The head isn't always among the members. */
const peopleOf = ({ headResidentName, headCertNum, familyMemberList }: Household): FamilyMember[] => [
  ...familyMemberList,
  { residentName: headResidentName, certNumId: headCertNum },
]

/**
 * Begins like the last one, for the household as it is now: whoever has died or moved out since neither signs for it nor
 * confirms anything, unless named anew.
 */
function renewalOf(
  last: StoredRecord,
  household: Household,
  { archiveOf }: MemberArchives,
  head?: StoredRecord,
): StoredRecord {
  // Whose number it has may have been called otherwise then. The first one has none, and is the head's.
  const certNumId = last.certNumId || household.headCertNum
  const nameNow = (residentName: unknown) => withCurrentNames({ residentName, certNumId }).residentName
  const [contractor, partybName] = [last.contractor, last.partybName].map(nameNow)
  const called = (name: unknown) =>
    peopleOf(household).filter(({ residentName }) => normalizeName(residentName) === normalizeName(name))
  const namesakes = called(contractor)
  // Contracts of earlier versions have the numbers of the representative before beside the name of this one.
  const signer = namesakes.find((one) => isSameIdNumber(one.certNumId, certNumId)) ?? namesakes[0]
  const own = signer && archiveOf(signer)
  const before = household.contractFormList.filter((contract) => contract !== last)
  const { familyPhone } = household
  const isHouseholdLater = [household.handeTime, head?.lastTime].some((time) =>
    isNewerPhoneNumber(familyPhone, time, last, before),
  )
  return {
    ...copyLastContract(last),
    ...(isHouseholdLater && { familyPhone }),
    ...(own && isNewerPhoneNumber(own.phoneNum, own.lastTime, last, before) && { phoneNum: own.phoneNum }),
    contractor: signer ? contractor : '',
    certNumId: toText(signer?.certNumId),
    infoNum: toText(signer?.infoNum),
    partybName: called(partybName).length ? partybName : '',
    divisionId: toText(household.divisionId),
    homeAddress: toText(household.detailAddr || last.homeAddress),
    signingFamQuatity: 0,
  }
}

/** Services that no package has any more are promised to nobody anew, and others under their present name. */
function withKnownServices(line: ContractLine): ContractLine {
  const { serverPackageItems } = line
  if (!serverPackageItems || !getServiceNames().size) return line
  return {
    ...line,
    serverPackageItems: sanitizeFamilySigningSelectedServiceNumbers(serverPackageItems).join(','),
    serverPackageItemNames: getSelectedServiceNames(serverPackageItems).join('\n'),
  }
}

/** Like the last one, from the day on which that ends; nothing while the last one still runs past this year. */
export function createNextContract(
  household: Household,
  archives: MemberArchives,
): FamilyContract | undefined {
  const { contractFormList } = household
  const latest = findLatestFamilyContractForm(contractFormList)
  const kept = findLatestFamilyContractForm(omitTerminatedContracts(contractFormList))
  if (endsInLaterYear(kept?.validTermYear)) return undefined
  // What was terminated may have been signed anew for the same day.
  const last = kept && parseDay(kept.signaTime) === parseDay(latest?.signaTime) ? kept : latest
  const head = archives.archiveOf({ certNumId: household.headCertNum })
  const { no: _no, ...start }: StoredRecord = last
    ? renewalOf(last, household, archives, head)
    : {
        ...contractFormData,
        contractor: toText(household.headResidentName),
        partybName: toText(household.headResidentName),
        familyPhone: toText(household.familyPhone),
        phoneNum: toText(head?.phoneNum),
      }
  // A copy must not pass for the contract that it was made from, nor may its lines.
  const lines = toRecords<ContractLine>(start.contractItemList)
  const owners = mapLinesToMembers(lines, peopleOf(household))
  const newLines = lines.map((line) => {
    const copy = { ...withKnownServices(line), id: 0, contractorId: 0 }
    // Whoever has died or moved out would go on being signed, unseen among the others.
    return owners.has(line) ? copy : { ...copy, signFlag: 'n' }
  })
  const signaTime = midnight([today(), parseDay(kept?.validTermYear)].sort().at(-1)!)
  return {
    ...start,
    id: 0,
    houseNum: toText(start.houseNum) || toText(household.houseNum),
    contractItemList: linesFor(household, newLines, archives),
    validTerm: '1',
    signaTime,
    validTermYear: midnight(addYears(signaTime, 1)),
  }
}

/** A synchronisation may have changed the list and the contract itself since the doctor has opened it. */
export function replaceContract(
  contracts: readonly FamilyContract[],
  corrected: FamilyContract,
  former: FamilyContract,
): FamilyContract[] {
  const known = findCounterpart(former, contracts)
  if (!known) return [corrected, ...contracts]
  const joined = mergeEdit({ read: former, shown: former, now: corrected }, known) as FamilyContract
  return contracts.map((one) => (one === known ? joined : one))
}

const renewEnd = createEndDateHandler((form) => {
  const { signaTime, validTerm } = form.record
  if (signaTime && validTerm) form.fill({ validTermYear: midnight(addYears(signaTime, validTerm)) })
})

/** The date box gives a day; contracts hold its beginning. */
const chooseStart: FieldHandler = (form, value, before) => {
  form.fill({ signaTime: midnight(parseDay(value)) })
  renewEnd(form, value, { signaTime: midnight(parseDay(before?.signaTime)) })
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
        { kind: 'date', label: '签约日期', key: 'signaTime', marked: true, on: { change: chooseStart } },
        {
          kind: 'choice',
          label: '签约年限',
          key: 'validTerm',
          options: getTermOptions,
          marked: true,
          on: { change: renewEnd },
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

/** What is wrong with the members' lines. */
export function validateContractLines(lines: readonly ContractLine[]): string {
  const signing = lines.filter(({ signFlag }) => signFlag === 'y')
  if (!signing.length) return '请至少选择一名家庭成员进行签约'
  const without = signing.find(({ serverPackageItems }) => !serverPackageItems)
  return without ? `成员【${without.residentName}】已开启签约，但尚未选择服务包` : ''
}

/** "2024-03-01 至 2025-03-01". */
export function formatFamilyContractSigningPeriod(start: unknown, end: unknown): string {
  const days = [start, end].map(parseDay)
  return days.some(Boolean) ? days.join(' 至 ') : ''
}
