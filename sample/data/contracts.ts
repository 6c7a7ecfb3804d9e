import dayjs, { type Dayjs } from 'dayjs'
import { getArchiveNumber, getPopulationClasses } from './archive'
import { createRandom, createServerId } from './random'
import type { Household, Resident } from './residents'
import { getServicesFor } from './service-packages'
import { type Doctor, teams } from './staff'

interface ContractTerm {
  start: Dayjs
  end: Dayjs
}

/**
 * Creates the one-year terms of the latest two contracts, the newest first. Some households and residents have no
 * contracts, and some of the latest ones have expired.
 */
function createContractTerms(seed: string): ContractTerm[] {
  const { int, happens } = createRandom(`${seed} contract`)
  const firstContractStart = dayjs('2020-01-01').add(int(0, 364), 'day')
  const latestAnniversary = firstContractStart.add(dayjs().diff(firstContractStart, 'year'), 'year')
  if (happens(0.1)) return []
  const latestContractStart = happens(0.85) ? latestAnniversary : latestAnniversary.subtract(1, 'year')
  return [latestContractStart, latestContractStart.subtract(1, 'year')].map((start) => ({
    start,
    end: start.add(1, 'year'),
  }))
}

const getTeam = (doctor: Doctor) => teams.find(({ teamNo }) => teamNo === doctor.teamNo)!

const getServiceNumbersAndNames = (popClass: string) => {
  const services = getServicesFor(popClass)
  return {
    numbers: services.map(({ serNo }) => serNo).join(','),
    names: services.map(({ servItemName }) => servItemName),
  }
}

const formatMidnight = (date: Dayjs) => date.format('YYYY-MM-DD 00:00:00')

export function createFamilyContracts({ houseNum, members }: Household) {
  const [head] = members
  const { doctor, address } = head
  return createContractTerms(houseNum).map(({ start, end }) => {
    const id = createServerId(`contract ${houseNum} ${start.year()}`)
    return {
      id,
      no: `JT${start.year()}${houseNum.slice(-5)}`,
      houseNum,
      contractor: head.residentName,
      certNumId: head.certNumId,
      partybName: head.residentName,
      familyPhone: head.phone,
      phoneNum: head.phone,
      homeAddress: address.text,
      divisionId: address.village.code,
      signingTeamNo: doctor.teamNo,
      signingTeamTele: getTeam(doctor).leader.mobile,
      contractDoc: doctor.name,
      contractDocId: doctor.doctorNo,
      assesDoc: doctor.doctorNo,
      assesDocName: doctor.name,
      signaTime: formatMidnight(start),
      validTerm: '1',
      validTermYear: formatMidnight(end),
      signingStatus: '2',
      signingFamQuatity: members.length,
      contractItemList: members.map((member) => {
        const { numbers, names } = getServiceNumbersAndNames(getPopulationClasses(member))
        return {
          id: createServerId(`contract ${houseNum} ${start.year()} ${member.certNumId}`),
          contractorId: id,
          residentName: member.residentName,
          infoNum: getArchiveNumber(member),
          birthday: member.birthDate,
          sexCode: member.sex,
          signFlag: 'y',
          popClass: getPopulationClasses(member),
          serverPackageItems: numbers,
          serverPackageItemNames: names.join('\n'),
        }
      }),
    }
  })
}

/**
 * Creates a resident's personal contracts. Some residents sign a second one on the same day, for an additional package.
 */
export function createPersonalContracts(resident: Resident) {
  const { happens } = createRandom(`added package ${resident.certNumId}`)
  return createContractTerms(resident.certNumId).flatMap((term) => {
    const contract = createPersonalContract(resident, term)
    if (!happens(0.05)) return [contract]
    const { id, no, signaTime } = contract
    const secondContractFields = {
      id: createServerId(`added to ${id}`),
      no: `${no}B`,
      signaTime: `${signaTime} 15:00:00`,
    }
    return [
      { ...contract, signaTime: `${signaTime} 09:00:00` },
      { ...contract, ...secondContractFields },
    ]
  })
}

function createPersonalContract(resident: Resident, { start, end }: ContractTerm) {
  const { doctor, address } = resident
  const { numbers, names } = getServiceNumbersAndNames(getPopulationClasses(resident))
  return {
    id: createServerId(`personal contract ${resident.certNumId} ${start.year()}`),
    no: `GR${start.year()}${resident.certNumId.slice(-8)}`,
    contractorId: createServerId(`contractor ${resident.certNumId}`),
    residentName: resident.residentName,
    certNumId: resident.certNumId,
    infoNum: getArchiveNumber(resident),
    birthday: resident.birthDate,
    sex: resident.sex,
    phone: resident.phone,
    mobilePhone: resident.phone,
    validTerm: 1,
    signaTime: start.format('YYYY-MM-DD'),
    validTermYear: end.format('YYYY-MM-DD'),
    signingTeamNo: doctor.teamNo,
    signingTeam: getTeam(doctor).teamName,
    signingTeamTele: getTeam(doctor).leader.mobile,
    contractDocId: doctor.doctorNo,
    contractDoc: doctor.name,
    assesDocName: doctor.name,
    partybName: resident.residentName,
    contract: resident.phone,
    residentType: getPopulationClasses(resident),
    serverPackage: numbers,
    serverPackageName: names.join(','),
    signingStatus: '2',
    divisionId: address.village.code,
    logeTime: start.format('YYYY-MM-DD'),
    updateTime: start.format('YYYY-MM-DD 10:00:00'),
  }
}
