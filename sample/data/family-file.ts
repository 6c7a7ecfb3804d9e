import { getArchiveNumber, getPopulationClasses } from './archive'
import { createFamilyContracts } from './contracts'
import { createRandom, createServerId } from './random'
import type { Household } from './residents'

/** Creates a household's record, with its members and contracts. */
export function createFamilyFile(household: Household) {
  const { houseNum, members } = household
  const [head] = members
  const { int, pick } = createRandom(`household ${houseNum}`)
  const contracts = createFamilyContracts(household)
  const filingTime = contracts[0]?.signaTime ?? '2024-03-12 00:00:00'
  return {
    id: createServerId(`household ${houseNum}`),
    houseNum,
    headResidentName: head.residentName,
    headCertNum: head.certNumId,
    familyPhone: head.phone,
    familyMemNumber: String(members.length),
    currentPopulation: String(members.length),
    housingArea: String(int(8, 24) * 10),
    detailAddr: head.address.text,
    famAddrNo: head.address.door,
    divisionId: head.address.village.code,
    divisionName: head.address.village.name,
    financialSituation: pick(['0', '1', '1', '2']),
    povertyType: pick(['3', '3', '3', '2']),
    perMonthIncome: pick(['3', '4', '5']),
    internetConnection: pick(['0', '1']),
    housingType: '2',
    fuelType: pick(['1', '3', '5']),
    kitchExhaustEquip: pick(['2', '3', '4']),
    drnkWater: pick(['1', '2']),
    toiletType: '1',
    poultryCorral: pick(['1', '2', '4']),
    remark: '',
    assesDoc: head.doctor.doctorNo,
    signingStatus: contracts.length ? '2' : '1',
    signFlag: contracts.length ? 'y' : 'n',
    handeTime: filingTime,
    updateTime: filingTime,
    familyMemberList: members.map((member) => ({
      residentName: member.residentName,
      certNumId: member.certNumId,
      sex: member.sex,
      relationship: member.relationship,
      relationshipName: '',
      infoNum: getArchiveNumber(member),
      popClass: getPopulationClasses(member),
      signFlag: contracts.length ? 'y' : 'n',
      modState: '',
    })),
    contractFormList: contracts,
  }
}
