import { createRandom } from './random'
import type { Resident } from './residents'
import { createCommonVisitFields, createDrugRows, getBodyMassIndex, type Visit } from './visits'

export function createDiabetesVisit(resident: Resident, visit: Visit) {
  const { int, happens, pick } = createRandom(visit.seed)
  const { height } = resident
  const weight = resident.weight + int(-2, 2)
  const targetWeight = Math.min(weight, Math.round(23.5 * (height / 100) ** 2))
  const isSmoker = resident.sex === '1' && createRandom(resident.certNumId).happens(0.4)
  const createRandomDecimal = (from: number, to: number) => (int(from * 10, to * 10) / 10).toFixed(1)
  return {
    diabeteschange: 'n',
    diabatesType: '2',
    diabatesSymptoms: visit.controlled || happens(0.5) ? '1' : pick(['2', '2,4', '5']),
    diabatesSymptomsOther: '',
    bloodPressure: String(int(112, 146)),
    bloodPressureTwo: String(int(66, 90)),
    rate: String(int(62, 88)),
    height: String(height),
    currentWeight: String(weight),
    targtWeight: String(targetWeight),
    currentBodMasIndx: getBodyMassIndex(weight, height),
    targtBodMasIndx: getBodyMassIndex(targetWeight, height),
    dorPedisArteryPuls: happens(0.95) ? '1' : '2',
    other: '无',
    dailySmokingNum: isSmoker ? String(int(5, 20)) : '0',
    targtDailySmok: '0',
    currentDailyClclCon: isSmoker ? pick(['0', '1', '1.5']) : '0',
    targtDailyAlclCon: '0',
    exerTimes: String(int(2, 7)),
    currentExeMin: pick(['20', '30', '40']),
    targtMovTimes: '7',
    targtMovMin: '30',
    currentStapleFood: pick(['300', '350', '400']),
    targtStapleFood: pick(['250', '300']),
    psychAdjst: pick(['1', '1', '2']),
    compliBeh: pick(['1', '1', '2']),
    fasBdGluMg: visit.controlled ? createRandomDecimal(4.8, 6.8) : createRandomDecimal(7.4, 11.5),
    posBdGluMg: visit.controlled ? createRandomDecimal(7, 9.8) : createRandomDecimal(10.5, 15),
    glyHemo: visit.controlled ? createRandomDecimal(5.8, 6.9) : createRandomDecimal(7.2, 9.4),
    checkDate: visit.date,
    otherCheck: '',
    treatment: '1',
    treatmentOther: '',
    medicCompli: visit.controlled ? '1' : '2',
    medicineNot: visit.controlled ? '' : pick(['2', '4']),
    medicineOtherNot: '',
    adverseReactions: '1',
    advDrugReacDescr: '',
    hypReac: '1',
    diabatesFollowUpCurdrugstatList: createDrugRows(resident, 'diabetes', visit, 'diabatesMedicineType'),
    removeMedicineRecordIds: '',
    dietaryList: [],
    followupClass: visit.controlled ? '1' : '2',
    riskLevel: visit.controlled ? '1' : '2',
    updateReason: '',
    reasonRef: '',
    refHosp: '',
    residentSignaImg: '',
    // Spread last, because creating an object that begins with a spread takes fifty times as long.
    ...createCommonVisitFields(resident, visit),
  }
}
