import dayjs from 'dayjs'
import { createRandom } from './chance'
import { createPrescriptions } from './drugs'
import type { Disease, Resident } from './people'
import { bodyMassIndex } from './visits'

/** A grown-up's latest yearly check-up, always on the same day of the year; every fifth day is one for check-ups. */
export function createCheckupRecord(person: Resident) {
  if (person.age < 18) return undefined
  const { int } = createRandom(`check-up ${person.certNumId}`)
  const yearly = dayjs('2020-01-01').add(int(0, 72) * 5, 'day')
  const date = yearly.add(dayjs().diff(yearly, 'year'), 'year').format('YYYY-MM-DD')
  const ill = person.diseases.hypertension ? 12 : 0
  const sweet = person.diseases.diabetes ? 2.5 : 0
  return {
    certNumId: person.certNumId,
    date,
    doctorName: person.doctor.name,
    measurements: {
      height: String(person.height),
      weight: String(person.weight),
      bodyMassIndex: bodyMassIndex(person.weight, person.height),
      heartRate: String(int(60, 88)),
      systolicPress: String(int(108, 134) + ill),
      diastolicPress: String(int(64, 84) + ill),
      fastingBloodGlucose: (int(45, 58) / 10 + sweet).toFixed(1),
      postprandialBloodGlucose: (int(62, 76) / 10 + sweet).toFixed(1),
    },
    drugs: Object.keys(person.diseases).flatMap((disease) =>
      createPrescriptions(disease as Disease, createRandom(`drugs ${disease} ${person.certNumId}`)),
    ),
  }
}
