import dayjs from 'dayjs'
import { createRandom } from './chance'
import { createPrescriptions } from './drugs'
import type { Disease, Resident } from './people'
import { getBodyMassIndex } from './visits'

/**
 * Creates an adult's latest annual check-up. Check-up days are five days apart, so that each one has several residents.
 */
export function createCheckupRecord(person: Resident) {
  if (person.age < 18) return undefined
  const { int } = createRandom(`check-up ${person.certNumId}`)
  const firstCheckupDay = dayjs('2020-01-01').add(int(0, 72) * 5, 'day')
  const date = firstCheckupDay.add(dayjs().diff(firstCheckupDay, 'year'), 'year').format('YYYY-MM-DD')
  const extraPressure = person.diseases.hypertension ? 12 : 0
  const extraGlucose = person.diseases.diabetes ? 2.5 : 0
  return {
    certNumId: person.certNumId,
    date,
    doctorName: person.doctor.name,
    measurements: {
      height: String(person.height),
      weight: String(person.weight),
      bodyMassIndex: getBodyMassIndex(person.weight, person.height),
      heartRate: String(int(60, 88)),
      systolicPress: String(int(108, 134) + extraPressure),
      diastolicPress: String(int(64, 84) + extraPressure),
      fastingBloodGlucose: (int(45, 58) / 10 + extraGlucose).toFixed(1),
      postprandialBloodGlucose: (int(62, 76) / 10 + extraGlucose).toFixed(1),
    },
    drugs: Object.keys(person.diseases).flatMap((disease) =>
      createPrescriptions(disease as Disease, createRandom(`drugs ${disease} ${person.certNumId}`)),
    ),
  }
}
