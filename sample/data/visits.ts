import dayjs, { type Dayjs } from 'dayjs'
import { getArchiveNumber, getPopulationClasses } from './archive'
import { createRandom, createServerId } from './chance'
import { createPrescriptions, type Prescription } from './drugs'
import type { Disease, Resident } from './people'
import { hospital } from './staff'

export interface Visit {
  /** What chance in this visit's record is seeded with. */
  seed: string
  date: string
  next: string
  /** The disease is well controlled; otherwise the doctor comes again soon. */
  controlled: boolean
  addFollowUpTimes: number[]
}

const START = dayjs('2020-01-01')
const day = (date: Dayjs) => date.format('YYYY-MM-DD')

/** For each quarter of a visit's year: how many visits came after the first one, up to that visit. */
export function countAdditionalVisits(date: string, dates: readonly string[]): number[] {
  const months = dates
    .filter((other) => other <= date && other.slice(0, 4) === date.slice(0, 4))
    .map((other) => Number(other.slice(5, 7)))
  return [3, 6, 9, 12].map((last) =>
    Math.max(months.filter((month) => month <= last && month > last - 3).length - 1, 0),
  )
}

/**
 * A resident's visits of the last two years and a little more, up to today. The days depend on the resident
 * alone, and the oldest go only when a quarter ends: a sample that is started again another day has the same
 * visits, and those that have come due since. Some were missed.
 */
export function createVisits({ certNumId }: Resident, kind: string, everyDays: number): Visit[] {
  const today = dayjs().startOf('day')
  const offset = createRandom(`${kind} ${certNumId}`).int(0, everyDays - 1)
  const visits: Omit<Visit, 'addFollowUpTimes'>[] = []
  const add = (seed: string, date: Dayjs, controlled: boolean) => {
    if (date.isAfter(today)) return
    const next = controlled ? date.add(3, 'month') : date.add(13, 'day')
    visits.push({ seed, date: day(date), next: day(next), controlled })
  }

  const oldest = today.subtract(24 + (today.month() % 3), 'month').startOf('month')
  const first = Math.ceil((oldest.diff(START, 'day') - offset) / everyDays)
  const last = Math.floor((today.diff(START, 'day') - offset) / everyDays)
  for (let number = first; number <= last; number++) {
    const date = START.add(number * everyDays + offset, 'day')
    const seed = `${kind} ${certNumId} ${number}`
    const { happens } = createRandom(`${seed} outcome`)
    if (happens(0.12)) continue
    const controlled = happens(0.75)
    add(seed, date, controlled)
    if (!controlled && happens(0.7)) add(`${seed} again`, date.add(13, 'day'), true)
  }
  const dates = visits.map(({ date }) => date)
  return visits.map((visit) => ({ ...visit, addFollowUpTimes: countAdditionalVisits(visit.date, dates) }))
}

export const getFollowUpId = ({ seed }: Visit) => createServerId(seed)

/** What the records of all follow-ups begin with. */
export function createCommonVisitFields(person: Resident, visit: Visit) {
  const { seed, date, next, addFollowUpTimes } = visit
  const { int, pick } = createRandom(`${seed} time`)
  const { address, doctor } = person
  const written = `${date} ${String(int(8, 17)).padStart(2, '0')}:${int(10, 59)}:00`
  return {
    id: getFollowUpId(visit),
    visitId: createServerId(`${seed} visit`),
    examNum: `S${createServerId(`${seed} exam`).slice(3, 15)}`,
    versionNo: 1,
    infoNum: getArchiveNumber(person),
    certNumId: person.certNumId,
    residentName: person.residentName,
    sex: person.sex,
    specPopClass: getPopulationClasses(person),
    divisionId: address.village.code,
    divisionName: address.village.name,
    permanentAdd: address.text,
    currentAdd: address.text,
    followupDate: date,
    followupMeth: pick(['1', '2', '2', '2', '3']),
    followupType: '1',
    addFollowUpTimes,
    visitEffect: '1',
    noVisitReason: '',
    noVisitReasonOtherNot: '',
    nextFlupDate: next,
    flupDoc: doctor.name,
    flupDocId: doctor.doctorNo,
    visitUnit: hospital.code,
    inputter: doctor.name,
    inputterId: doctor.doctorNo,
    compeleteRate: '100',
    photo: '',
    createTime: written,
    updateTime: written,
    isDeleted: 0,
  }
}

/** The drugs that a resident takes all the time, as a visit lists them. */
export function createDrugRows<Key extends string>(
  person: Resident,
  disease: Disease,
  visit: Visit,
  typeKey: Key,
) {
  return createPrescriptions(disease, createRandom(`drugs ${disease} ${person.certNumId}`)).map(
    ({ medicationType, ...drug }: Prescription, i) => ({
      id: createServerId(`${visit.seed} drug ${i}`),
      medicineId: createServerId(`${visit.seed} medicine ${i}`),
      followId: getFollowUpId(visit),
      ...drug,
      [typeKey]: medicationType,
    }),
  )
}

export const bodyMassIndex = (weight: number, height: number) => (weight / (height / 100) ** 2).toFixed(2)
