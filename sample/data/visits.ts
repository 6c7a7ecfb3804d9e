import dayjs, { type Dayjs } from 'dayjs'
import { getArchiveNumber, getPopulationClasses } from './archive'
import { createPrescriptions, type Prescription } from './drugs'
import { createRandom, createServerId } from './random'
import type { Disease, Resident } from './residents'
import { hospital } from './staff'

export interface Visit {
  /** Seed of the random values in this visit's record. */
  seed: string
  date: string
  next: string
  /** Whether the disease is well controlled. If not, the next visit is due after 13 days. */
  controlled: boolean
  addFollowUpTimes: number[]
}

const VISIT_NUMBERING_START = dayjs('2020-01-01')
const formatDay = (date: Dayjs) => date.format('YYYY-MM-DD')

/** Returns, for each quarter of the date's year, how many visits followed the first one up to this date. */
export function countAdditionalVisits(date: string, visitDates: readonly string[]): number[] {
  const visitMonths = visitDates
    .filter((visitDate) => visitDate <= date && visitDate.slice(0, 4) === date.slice(0, 4))
    .map((visitDate) => Number(visitDate.slice(5, 7)))
  return [3, 6, 9, 12].map((quarterEndMonth) =>
    Math.max(
      visitMonths.filter((month) => month <= quarterEndMonth && month > quarterEndMonth - 3).length - 1,
      0,
    ),
  )
}

/**
 * Creates a resident's visits of the last two years, with a few gaps. Their dates depend only on the resident, and old
 * ones disappear only at the end of a quarter. So a sample server that starts later has the same visits, and new ones.
 */
export function createVisits({ certNumId }: Resident, kind: string, intervalDays: number): Visit[] {
  const today = dayjs().startOf('day')
  const dayOffset = createRandom(`${kind} ${certNumId}`).int(0, intervalDays - 1)
  const visits: Omit<Visit, 'addFollowUpTimes'>[] = []
  const addVisit = (seed: string, date: Dayjs, controlled: boolean) => {
    if (date.isAfter(today)) return
    const nextDate = controlled ? date.add(3, 'month') : date.add(13, 'day')
    visits.push({ seed, date: formatDay(date), next: formatDay(nextDate), controlled })
  }

  const oldestDay = today.subtract(24 + (today.month() % 3), 'month').startOf('month')
  const firstVisitNumber = Math.ceil(
    (oldestDay.diff(VISIT_NUMBERING_START, 'day') - dayOffset) / intervalDays,
  )
  const lastVisitNumber = Math.floor((today.diff(VISIT_NUMBERING_START, 'day') - dayOffset) / intervalDays)
  for (let visitNumber = firstVisitNumber; visitNumber <= lastVisitNumber; visitNumber++) {
    const date = VISIT_NUMBERING_START.add(visitNumber * intervalDays + dayOffset, 'day')
    const seed = `${kind} ${certNumId} ${visitNumber}`
    const { happens } = createRandom(`${seed} outcome`)
    if (happens(0.12)) continue
    const controlled = happens(0.75)
    addVisit(seed, date, controlled)
    if (!controlled && happens(0.7)) addVisit(`${seed} again`, date.add(13, 'day'), true)
  }
  const visitDates = visits.map(({ date }) => date)
  return visits.map((visit) => ({
    ...visit,
    addFollowUpTimes: countAdditionalVisits(visit.date, visitDates),
  }))
}

export const getFollowUpId = ({ seed }: Visit) => createServerId(seed)

/** Creates the fields that all kinds of visits share. */
export function createCommonVisitFields(resident: Resident, visit: Visit) {
  const { seed, date, next, addFollowUpTimes } = visit
  const { int, pick } = createRandom(`${seed} time`)
  const { address, doctor } = resident
  const creationTime = `${date} ${String(int(8, 17)).padStart(2, '0')}:${int(10, 59)}:00`
  return {
    id: getFollowUpId(visit),
    visitId: createServerId(`${seed} visit`),
    examNum: `S${createServerId(`${seed} exam`).slice(3, 15)}`,
    versionNo: 1,
    infoNum: getArchiveNumber(resident),
    certNumId: resident.certNumId,
    residentName: resident.residentName,
    sex: resident.sex,
    specPopClass: getPopulationClasses(resident),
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
    createTime: creationTime,
    updateTime: creationTime,
    isDeleted: 0,
  }
}

/** Creates the visit's list of the drugs that the resident takes regularly. */
export function createDrugRows<Key extends string>(
  resident: Resident,
  disease: Disease,
  visit: Visit,
  drugTypeKey: Key,
) {
  return createPrescriptions(disease, createRandom(`drugs ${disease} ${resident.certNumId}`)).map(
    ({ medicationType, ...drug }: Prescription, i) => ({
      id: createServerId(`${visit.seed} drug ${i}`),
      medicineId: createServerId(`${visit.seed} medicine ${i}`),
      followId: getFollowUpId(visit),
      ...drug,
      [drugTypeKey]: medicationType,
    }),
  )
}

export const getBodyMassIndex = (weight: number, height: number) => (weight / (height / 100) ** 2).toFixed(2)
