import dayjs, { type Dayjs } from 'dayjs'
import { getArchiveNumber, getPopulationClasses } from './archive'
import { createRandom, createServerId } from './chance'
import type { Household, Resident } from './people'
import { getServicesFor } from './service-packages'
import { type Doctor, teams } from './staff'

interface Term {
  start: Dayjs
  end: Dayjs
}

/** Contracts run for a year and are renewed the day they end, newest first; some never were, some have lapsed. */
function termsOf(seed: string): Term[] {
  const { int, happens } = createRandom(`${seed} contract`)
  const yearly = dayjs('2020-01-01').add(int(0, 364), 'day')
  const latest = yearly.add(dayjs().diff(yearly, 'year'), 'year')
  if (happens(0.1)) return []
  const renewed = happens(0.85) ? latest : latest.subtract(1, 'year')
  return [renewed, renewed.subtract(1, 'year')].map((start) => ({ start, end: start.add(1, 'year') }))
}

const team = (doctor: Doctor) => teams.find(({ teamNo }) => teamNo === doctor.teamNo)!

const services = (popClass: string) => {
  const items = getServicesFor(popClass)
  return {
    numbers: items.map(({ serNo }) => serNo).join(','),
    names: items.map(({ servItemName }) => servItemName),
  }
}

const midnight = (date: Dayjs) => date.format('YYYY-MM-DD 00:00:00')

/** The contracts of a whole household, as its family file holds them. */
export function createFamilyContracts({ houseNum, members }: Household) {
  const [head] = members
  const { doctor, address } = head
  return termsOf(houseNum).map(({ start, end }) => {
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
      signingTeamTele: team(doctor).leader.mobile,
      contractDoc: doctor.name,
      contractDocId: doctor.doctorNo,
      assesDoc: doctor.doctorNo,
      assesDocName: doctor.name,
      signaTime: midnight(start),
      validTerm: '1',
      validTermYear: midnight(end),
      signingStatus: '2',
      signingFamQuatity: members.length,
      contractItemList: members.map((member) => {
        const { numbers, names } = services(getPopulationClasses(member))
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

/** The contracts that one resident has signed alone. Some signed twice on a day: a package was added. */
export function createPersonalContracts(person: Resident) {
  const { happens } = createRandom(`added package ${person.certNumId}`)
  return termsOf(person.certNumId).flatMap((term) => {
    const contract = personalContract(person, term)
    if (!happens(0.05)) return [contract]
    const { id, no, signaTime } = contract
    const added = { id: createServerId(`added to ${id}`), no: `${no}B`, signaTime: `${signaTime} 15:00:00` }
    return [
      { ...contract, signaTime: `${signaTime} 09:00:00` },
      { ...contract, ...added },
    ]
  })
}

function personalContract(person: Resident, { start, end }: Term) {
  const { doctor, address } = person
  const { numbers, names } = services(getPopulationClasses(person))
  return {
    id: createServerId(`personal contract ${person.certNumId} ${start.year()}`),
    no: `GR${start.year()}${person.certNumId.slice(-8)}`,
    contractorId: createServerId(`contractor ${person.certNumId}`),
    residentName: person.residentName,
    certNumId: person.certNumId,
    infoNum: getArchiveNumber(person),
    birthday: person.birthDate,
    sex: person.sex,
    phone: person.phone,
    mobilePhone: person.phone,
    validTerm: 1,
    signaTime: start.format('YYYY-MM-DD'),
    validTermYear: end.format('YYYY-MM-DD'),
    signingTeamNo: doctor.teamNo,
    signingTeam: team(doctor).teamName,
    signingTeamTele: team(doctor).leader.mobile,
    contractDocId: doctor.doctorNo,
    contractDoc: doctor.name,
    assesDocName: doctor.name,
    partybName: person.residentName,
    contract: person.phone,
    residentType: getPopulationClasses(person),
    serverPackage: numbers,
    serverPackageName: names.join(','),
    signingStatus: '2',
    divisionId: address.village.code,
    logeTime: start.format('YYYY-MM-DD'),
    updateTime: start.format('YYYY-MM-DD 10:00:00'),
  }
}
