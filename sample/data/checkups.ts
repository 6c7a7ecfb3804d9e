import dayjs from 'dayjs'
import { createPrescriptions } from './drugs'
import { createRandom } from './random'
import type { Disease, Resident } from './residents'
import { getBodyMassIndex } from './visits'

/**
 * Creates an adult's latest annual check-up. Check-up days are five days apart, so that each one has several residents.
 */
export function createCheckupRecord(resident: Resident) {
  if (resident.age < 18) return undefined
  const { int } = createRandom(`check-up ${resident.certNumId}`)
  const firstCheckupDay = dayjs('2020-01-01').add(int(0, 72) * 5, 'day')
  const date = firstCheckupDay.add(dayjs().diff(firstCheckupDay, 'year'), 'year').format('YYYY-MM-DD')
  const extraPressure = resident.diseases.hypertension ? 12 : 0
  const extraGlucose = resident.diseases.diabetes ? 2.5 : 0
  return {
    certNumId: resident.certNumId,
    date,
    doctorName: resident.doctor.name,
    measurements: {
      height: String(resident.height),
      weight: String(resident.weight),
      bodyMassIndex: getBodyMassIndex(resident.weight, resident.height),
      heartRate: String(int(60, 88)),
      systolicPress: String(int(108, 134) + extraPressure),
      diastolicPress: String(int(64, 84) + extraPressure),
      fastingBloodGlucose: (int(45, 58) / 10 + extraGlucose).toFixed(1),
      postprandialBloodGlucose: (int(62, 76) / 10 + extraGlucose).toFixed(1),
    },
    drugs: Object.keys(resident.diseases).flatMap((disease) =>
      createPrescriptions(disease as Disease, createRandom(`drugs ${disease} ${resident.certNumId}`)),
    ),
  }
}
