import { getArchiveId } from './archive'
import { createRandom } from './random'
import type { Resident } from './residents'
import { createCommonVisitFields, getBodyMassIndex, type Visit } from './visits'

/** Creates a visit of a resident without a chronic disease. The server uses its own keys for some fields. */
export function createGeneralVisit(resident: Resident, visit: Visit) {
  const { int, pick } = createRandom(visit.seed)
  const { nextFlupDate, flupDoc, flupDocId, addFollowUpTimes, followupType, ...sharedFields } =
    createCommonVisitFields(resident, visit)
  const residentRandom = createRandom(resident.certNumId)
  return {
    residentId: getArchiveId(resident),
    followupType: '常规随访',
    followupDatePlan: visit.date,
    nextFollowupDate: nextFlupDate,
    doctorName: flupDoc,
    doctorCode: flupDocId,
    systolicPressure: String(int(104, 136)),
    diastolicPressure: String(int(62, 86)),
    heartRate: String(int(60, 88)),
    height: String(resident.height),
    weight: String(resident.weight),
    waistline: String(int(70, 92)),
    bodyMassIndex: getBodyMassIndex(resident.weight, resident.height),
    smoke: resident.sex === '1' && residentRandom.happens(0.35) ? '2' : '1',
    drink: residentRandom.pick(['1', '1', '2']),
    exerciseFreq: pick(['1', '2', '3']),
    dietStatus: pick(['1', '1', '4']),
    sleepStatus: pick(['1', '1', '2']),
    symptom: pick(['01', '01', '01', '03', '13']),
    symptomOther: '',
    healthGuidance: pick(['4', '5', '4,5']),
    healthGuidanceOther: '',
    residentSigna: '',
    ...sharedFields,
  }
}
