import { createRandom, createServerId } from './random'
import type { Disease, Household, Resident } from './residents'
import { hospital } from './staff'

const DISEASES: Record<Disease, { code: string; name: string; popClass: string }> = {
  hypertension: { code: '0202', name: '高血压', popClass: '05' },
  diabetes: { code: '0203', name: '糖尿病', popClass: '06' },
  copd: { code: '0204', name: '慢性阻塞性肺疾病', popClass: '15' },
}

const getDiseases = (resident: Resident) => Object.keys(resident.diseases) as Disease[]

/** Returns the codes of the resident's population classes, separated by commas. */
export function getPopulationClasses(resident: Resident): string {
  const ageClasses = resident.age >= 65 ? ['02'] : resident.age <= 6 ? ['01'] : []
  const populationClasses = [
    ...ageClasses,
    ...getDiseases(resident).map((disease) => DISEASES[disease].popClass),
  ]
  return populationClasses.join(',') || '00'
}

export const getArchiveId = ({ certNumId }: Resident) => createServerId(`archive ${certNumId}`)
export const getArchiveNumber = ({ certNumId, address }: Resident) =>
  `${address.village.code}${certNumId.slice(-6, -1)}`

/** Creates a resident's health archive with all fields filled in. */
export function createArchive(resident: Resident, { members: [head] }: Household) {
  const { int, pick, happens } = createRandom(`archive ${resident.certNumId}`)
  const { age, address, doctor } = resident
  const contactPerson = resident === head ? undefined : head
  const isWorkingAge = age >= 18 && age < 65
  const filingDay = `${int(2019, 2025)}-0${int(1, 9)}-${int(10, 28)}`
  const diseases = getDiseases(resident)
  const hadSurgery = happens(0.1)
  const createHistoryEntry = (code: string, descr: string, definiteDate: string) => ({
    id: createServerId(`history ${resident.certNumId} ${code}`),
    historyType: code.slice(0, 2),
    historyName: code,
    historyHave: '有',
    value: ['有'],
    descr,
    definiteDate,
  })

  return {
    id: getArchiveId(resident),
    infoNum: getArchiveNumber(resident),
    barcodeNum: `8${getArchiveNumber(resident).slice(-11)}`,
    versionNo: 1,
    compeleteRate: '100',
    residentName: resident.residentName,
    certNumId: resident.certNumId,
    sex: resident.sex,
    birthDate: resident.birthDate,
    householderRel: resident === head ? 'y' : 'n',
    signFlag: 'y',
    specPopClass: getPopulationClasses(resident),
    nation: happens(0.95) ? '1' : '4',
    residentType: '1',
    phoneNum: resident.phone || head.phone,
    company: isWorkingAge ? pick(['务农', '青禾县第二小学', '柳溪建材厂', '清河物流公司', '个体经营']) : '无',
    contactName: contactPerson?.residentName ?? '村委会',
    contactTel: contactPerson?.phone ?? '07390000101',

    permanentAdd: address.text,
    homePlaceNumber: address.door,
    permanentRegionCodes: address.regionCodes,
    permanentRegionNames: address.regionNames,
    permanentVillageCode: address.regionCodes.at(-1),
    currentAdd: address.text,
    addressNumber: address.door,
    currentRegionCodes: address.regionCodes,
    currentRegionNames: address.regionNames,
    currentVillageCode: address.regionCodes.at(-1),
    divisionId: address.village.code,
    divisionName: address.village.name,

    eduLevel: age < 7 ? '9' : age < 13 ? '8' : pick(age < 60 ? ['2', '3', '6', '7'] : ['7', '8', '9']),
    occupation: isWorkingAge ? pick(['2', '4', '5', '5', '5', '6']) : '9',
    marryStat: age < 22 ? '1' : resident.relationship === '52' ? '3' : '2',
    bldType: pick(['1', '2', '3', '4']),
    rhBlood: '2',
    drugallergyHis: happens(0.92) ? '0101' : '0102',
    drugallergyHisOther: '',
    exposHis: '1201',
    paymethCode: happens(0.85) ? '3' : '1',

    respDoc: doctor.doctorNo,
    respDocName: doctor.name,
    createPer: doctor.doctorNo,
    createName: doctor.name,
    createInfoTime: filingDay,
    orgId: hospital.code,
    inputter: doctor.name,
    inputterId: doctor.doctorNo,

    preIllness: diseases.length ? '02' : '0201',
    preSurgery: hadSurgery ? '0302' : '0301',
    preTrauma: '0601',
    preTransfusion: '0401',
    basicInfoHistoryList: [
      ...diseases.map((disease) =>
        createHistoryEntry(DISEASES[disease].code, DISEASES[disease].name, resident.diseases[disease] ?? ''),
      ),
      ...(hadSurgery ? [createHistoryEntry('0302', '阑尾切除术', '2012-05-18')] : []),
    ],
    disability: '1101',
    disabilityOther: '',
    basicFamilyDiseaseList: ['07', '08', '09', '10'].map((familyMember) => ({
      familyMember,
      diseaseCode: `${familyMember}${happens(0.2) ? '02' : '01'}`,
      descr: '',
    })),
    geneticDisease: '0501',
    geneticNames: '',

    fillOrNot: 'y',
    kitchExhaustEquip: pick(['2', '3', '4']),
    fuelType: pick(['1', '3', '5']),
    fuelTypeOther: '',
    drnkWater: pick(['1', '3']),
    drnkWaterOther: '',
    toilet: '1',
    poultryCorral: pick(['1', '2', '4']),

    createTime: `${filingDay} 09:30:00`,
    updateTime: `${filingDay} 09:30:00`,
  }
}
