import { createRandom } from './random'
import type { Resident } from './residents'
import { createCommonVisitFields, createDrugRows, getBodyMassIndex, type Visit } from './visits'

export function createHypertensionVisit(resident: Resident, visit: Visit) {
  const { int, happens, pick } = createRandom(visit.seed)
  const { height } = resident
  const weight = resident.weight + int(-2, 2)
  const targetWeight = Math.min(weight, Math.round(23.5 * (height / 100) ** 2))
  const isSmoker = resident.sex === '1' && createRandom(resident.certNumId).happens(0.4)
  return {
    hyptensSymptoms: visit.controlled || happens(0.5) ? '9' : pick(['1', '3', '1,5']),
    other: '',
    systolicPress: String(visit.controlled ? int(112, 138) : int(152, 172)),
    diastolicPress: String(visit.controlled ? int(66, 86) : int(88, 102)),
    rate: String(int(62, 88)),
    height: String(height),
    weight: String(weight),
    targetWeight: String(targetWeight),
    bodyMassIndex: getBodyMassIndex(weight, height),
    targetBmi: getBodyMassIndex(targetWeight, height),
    otherSigns: '无',
    checkDate: visit.date,
    dailySmokingNum: isSmoker ? String(int(5, 20)) : '0',
    targetSmokeCount: '0',
    dailySmk: isSmoker ? pick(['0', '1', '1.5']) : '0',
    targetDrinkCount: '0',
    motionFrequency: String(int(2, 7)),
    exerDura: pick(['20', '30', '40']),
    targetTrainTimesWeek: '7',
    targetTrainMinute: '30',
    sltIntake: pick(['1', '2', '2', '3']),
    targetSalt: '1',
    psychFeat: pick(['1', '1', '2']),
    compliBeh: pick(['1', '1', '2']),
    auxiExam: '',
    treatment: '1',
    treatmentOther: '',
    medicCompli: visit.controlled ? '1' : '2',
    medicineNot: visit.controlled ? '' : pick(['2', '4']),
    medicineOtherNot: '',
    advDrugReac: 'n',
    advDrugReacDescr: '',
    hyptensFollowUpCurdrugstatList: createDrugRows(resident, 'hypertension', visit, 'hyptensMedicineType'),
    removeMedicineRecordIds: '',
    dietaryList: [],
    followupClass: visit.controlled ? '1' : '2',
    riskLevel: visit.controlled ? '1' : '2',
    updateReason: '',
    reasonRef: '',
    refHosp: '',
    residentSigna: '',
    // Spread last, because creating an object that begins with a spread takes fifty times as long.
    ...createCommonVisitFields(resident, visit),
  }
}
