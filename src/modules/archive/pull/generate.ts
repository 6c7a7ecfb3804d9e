/** Turns check-up results into what this device keeps of the residents: their archives, and visits to be uploaded. */

import { getCompeleteData } from '@/common/completeness'
import { addMonths, parseDay, storedTimeToDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { isBlank, toRecords, toText } from '@/common/values'
import { deleteFulfilledDueVisits } from '@/database/awaited-visits'
import { IN_LIST } from '@/database/batches'
import { businessTables } from '@/database/business-tables'
import { findModel } from '@/database/connection'
import { logDataOp } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { buildResidentsCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { archiveCompletenessKeys } from '@/records/archive'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { useAppStore } from '@/store/app'
import { toProfile } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import { addVisit } from '@/visits/deleted-visits'
import {
  getMissedVisitKeys,
  isClassDerived,
  VISIT_AT_CLINIC_CODE,
  VISIT_BY_PHONE_CODE,
  wasResidentMet,
} from '@/visits/form/codes'
import { omitHistory } from '@/visits/page/new-visit'
import { readArchiveValues } from '@/visits/page/save-visit'
import { mergeVisit } from '@/visits/page/second-visit'
import { toVisitColumns } from '@/visits/stored-visits'
import { type PulledCheckup, suffersFrom } from './checkups'
import { type GeneratedKind, generatedKinds } from './visit-from-checkup'

const MONTHS_TO_NEXT_VISIT = 3

const idNumbers = (checkups: readonly PulledCheckup[]) => checkups.map(({ certNumId }) => certNumId)

type KnownArchive = Pick<TableRow<'profile'>, 'id' | 'itemId' | 'certNumId'>

/** Whose ID number was corrected here is known by the server's identifier. */
const isOf = (
  { certNumId, basicInfoVO }: PulledCheckup,
  archive: { certNumId?: unknown; itemId?: unknown },
) =>
  isSameIdNumber(archive.certNumId, certNumId) ||
  (!isBlank(archive.itemId) && String(archive.itemId) === String(getServerId(basicInfoVO)))

/**
 * The archives as the server has them, with what was changed here. They go up together with the visits. Answers the
 * check-ups of those whose they are, under the number that the archive has by now.
 */
async function takeArchives(
  checkups: readonly PulledCheckup[],
  known: readonly KnownArchive[],
): Promise<PulledCheckup[]> {
  const merged = await mergeRequestedRecords(
    businessTables.profile,
    checkups.map((checkup) => ({
      record: toProfile(checkup.basicInfoVO),
      rows: known.filter((row) => isOf(checkup, row)),
    })),
  )
  // Nobody can say what an unreadable archive holds, so it stays as it is.
  const archives = merged.flatMap(({ id, data }) => {
    const archive = parseRecord(data)
    return archive ? { id, archive } : []
  })
  await runInTransaction(async (tx) => {
    for (const { id, archive } of archives) {
      const compeleteRate = getCompeleteData(archive, archiveCompletenessKeys)
      const record = JSON.stringify({ ...archive, compeleteRate })
      await tx.editRow('profile', id, {
        uploadStatus: '未上传',
        lastTime: Date.now(),
        compeleteRate,
        data: record,
      })
    }
  })
  if (archives.length < merged.length) $toast('有个人档案已损坏，无法更新')
  return checkups.flatMap((checkup) => {
    const own = archives.find(({ archive }) => isOf(checkup, { ...archive, itemId: archive.id }))
    return own ? { ...checkup, certNumId: toText(own.archive.certNumId) } : []
  })
}

/** Servers may say 0 of what wasn't measured; none of these values can be that low. */
const measured = (value: unknown) => (Number(value ?? 0) === 0 ? '' : value)

/** What was measured, what is taken, and nothing in place of what wasn't measured. */
function valuesOf({ measurements, drugs }: GeneratedKind, checkup: PulledCheckup): StoredRecord {
  const taken = toRecords(checkup.checkListMainDrugUseList)
  return {
    ...Object.fromEntries(Object.entries(measurements).map(([key, name]) => [key, measured(checkup[name])])),
    specPopClass: checkup.basicInfoVO.specPopClass ?? '',
    ...(taken.length && { [drugs]: taken.map(withoutIdentity) }),
  }
}

/** Half a pressure belongs to its other half, one glucose to the other, and an index to its weight and height. */
const TOGETHER = [
  ['systolicPress', 'diastolicPress'],
  ['fastingBloodGlucose', 'postprandialBloodGlucose'],
  ['height', 'weight', 'bodyMassIndex'],
]

/** What the check-up can tell a visit of another day, also when the laboratory has completed it since the last time. */
function gapsIn(stored: StoredRecord, kind: GeneratedKind, checkup: PulledCheckup): StoredRecord {
  const { measurements } = kind
  const found = valuesOf(kind, checkup)
  const isFree = (key: string) =>
    isEmptyFor.required(measured(stored[key])) || isSameValue(stored[key], found[key])
  const isGap = (key: string) => {
    const names = TOGETHER.find((parts) => parts.includes(measurements[key] ?? '')) ?? []
    const keys = Object.keys(measurements).filter((one) => names.includes(measurements[one] ?? ''))
    return [key, ...keys].every(isFree)
  }
  return Object.fromEntries(Object.entries(found).filter(([key]) => isGap(key)))
}

/** A drug belongs to one visit. */
const withoutIdentity = ({ id, medicineId, followId, examNum, ...drug }: StoredRecord): StoredRecord => drug

interface KnownVisit extends TableRow<'followUp'> {
  id: number
}

interface DayOfCheckup {
  checkup: PulledCheckup
  followupDate: string
  /** All that the resident has of this kind, the latest first. */
  visits: readonly KnownVisit[]
}

/** A visit of this day, which goes on from the last one before it, or from a blank one. */
function newVisit(kind: GeneratedKind, { checkup, followupDate, visits }: DayOfCheckup): StoredRecord {
  const { signBookData, userInfo } = useAppStore()
  const { residentName } = checkup.basicInfoVO
  const { name = '', doctorNo = '' } = userInfo.doctorInfo ?? {}
  const earlier = visits.filter((visit) => storedTimeToDay(visit.followupDate) < followupDate)
  // Whoever was missed has told nothing.
  const last = earlier.find(({ data }) => wasResidentMet(parseRecord(data) ?? {})) ?? earlier[0]
  const record = parseRecord(last?.data)
  const start = record
    ? omitHistory({ record, day: storedTimeToDay(last?.followupDate) }, followupDate)
    : {
        ...kind.blank,
        certNumId: checkup.certNumId,
        residentName,
        flupDoc: name,
        flupDocId: doctorNo,
      }
  // Every visit has a day of examination. That of the last one belongs to what was found then, not to the next value.
  const isUndated = !isBlank(start.checkDate) && isEmptyFor.required(start.glyHemo)
  return {
    ...start,
    ...(isUndated && { checkDate: followupDate }),
    ...Object.fromEntries(kind.own.map((key) => [key, ''])),
    visitUnit: signBookData.hosNameCode ?? '',
    [kind.drugs]: toRecords(start[kind.drugs]).map(withoutIdentity),
    ...valuesOf(kind, checkup),
  }
}

async function generateVisit(tx: Tx, kind: GeneratedKind, day: DayOfCheckup): Promise<void> {
  const { checkup, followupDate, visits } = day
  const sameDay = visits.find((visit) => storedTimeToDay(visit.followupDate) === followupDate)
  const stored = sameDay && parseRecord(sameDay.data)
  // Beside what was entered that day, a check-up of another one fills gaps alone.
  const isOld = parseDay(checkup.followupDate) !== followupDate && !!stored && wasResidentMet(stored)
  const found = isOld ? gapsIn(stored, kind, checkup) : valuesOf(kind, checkup)
  // What the doctor has entered that day stays where the check-up says nothing.
  const record: StoredRecord = stored ? mergeVisit(stored, found, [kind.drugs]) : newVisit(kind, day)
  // Who was examined has been met.
  const missed = getMissedVisitKeys(record)
  for (const key of missed) record[key] = ''
  if (String(record.followupMeth) === VISIT_BY_PHONE_CODE && !isOld)
    record.followupMeth = VISIT_AT_CLINIC_CODE
  const isNew = (key: string) => !isBlank(found[key]) && toText(found[key]) !== toText(stored?.[key])
  // The doctor may have chosen the class of that day.
  const isChosen = stored && !isClassDerived(stored)
  if (kind.classedBy.some(isNew) && !isChosen)
    record.followupClass = kind.classOf(record, useAppStore().setOptions) ?? record.followupClass
  record.followupDate = followupDate
  // What was agreed on that day holds. Whoever was missed has agreed on nothing.
  const agreed = missed.length ? '' : toText(stored?.nextFlupDate)
  record.nextFlupDate = agreed || addMonths(followupDate, MONTHS_TO_NEXT_VISIT)
  record.divisionId ||= checkup.basicInfoVO.divisionId ?? ''
  Object.assign(record, await readArchiveValues(record, !sameDay))
  record.compeleteRate = getCompeleteData(record, kind.completeness)
  if (!sameDay) await addVisit(tx, kind, record)
  else {
    // The journal knows what was there.
    logDataOp('followUp', 'update', sameDay)
    const columns = toVisitColumns({ table: 'followUp', type: kind.type }, record)
    await tx.editRow('followUp', sameDay.id, { ...columns, data: JSON.stringify(record) })
  }
}

/** All visits of a kind are written or none. Answers from which check-ups. */
const generateVisits = (
  kind: GeneratedKind,
  checkups: readonly PulledCheckup[],
  day: string,
): Promise<PulledCheckup[]> =>
  runInTransaction(async (tx) => {
    const known = await tx.sqlModel<KnownVisit>(
      `SELECT * FROM followUp
       WHERE ${buildResidentsCondition()} AND type = ? AND NOT ${buildDueVisitCondition(businessTables.followUp)} AND ${notDeletedCondition()}
       ORDER BY followupDate DESC, id DESC`,
      [idNumbers(checkups), kind.type],
    )
    const written: PulledCheckup[] = []
    for (const checkup of checkups) {
      const followupDate = day || parseDay(checkup.followupDate)
      // Nobody knows when that was.
      if (!followupDate) continue
      const visits = known.filter(
        ({ certNumId }) => normalizeIdNumber(certNumId) === normalizeIdNumber(checkup.certNumId),
      )
      await generateVisit(tx, kind, { checkup, followupDate, visits })
      written.push(checkup)
    }
    await deleteFulfilledDueVisits(tx)
    return written
  })

export interface Generated {
  /** The step, for the line that tells what was done. */
  step: string
  /** What is said beside each of these residents, whom the server knows by these numbers. */
  status: string
  certNumIds: readonly string[]
}

/** Tells of each step when it is done; one that fails has told the doctor, and is not called done. */
export async function generateFromCheckups(
  chosen: readonly PulledCheckup[],
  /** The empty text takes the day of each check-up. */
  day: string,
  tell: (generated: Generated) => void,
): Promise<void> {
  // One archive and one visit a resident, from the check-up that was chosen last.
  let checkups = [
    ...new Map(chosen.map((checkup) => [normalizeIdNumber(checkup.certNumId), checkup])).values(),
  ]
  let known: KnownArchive[]
  try {
    const condition = `(${buildResidentsCondition('?1')} OR itemId ${IN_LIST}) AND ${notDeletedCondition()} ORDER BY lastTime DESC`
    const serverIds = checkups.map(({ basicInfoVO }) => getServerId(basicInfoVO))
    known = await findModel('profile', condition, [idNumbers(checkups), serverIds])
  } catch (error) {
    console.error('查询个人档案失败', error)
    return $toast('查询个人档案失败了')
  }

  const run = async (
    write: () => Promise<readonly PulledCheckup[]>,
    done: Omit<Generated, 'certNumIds'>,
    failure: string,
  ) => {
    try {
      const certNumIds = (await write()).map(({ basicInfoVO }) => toText(basicInfoVO.certNumId))
      if (certNumIds.length) tell({ ...done, certNumIds })
    } catch (error) {
      console.error(failure, error)
      $toast(failure)
    }
  }
  await run(
    async () => {
      const taken = await takeArchives(checkups, known)
      checkups = checkups.map(
        (checkup) => taken.find((one) => one.basicInfoVO === checkup.basicInfoVO) ?? checkup,
      )
      return taken
    },
    { step: '1.更新个档', status: '已更新个档' },
    '保存新建的个档失败了',
  )
  for (const kind of generatedKinds) {
    const ill = checkups.filter((checkup) => suffersFrom(checkup, kind.disease))
    if (!ill.length) continue
    await run(
      () => generateVisits(kind, ill, day),
      { step: kind.step, status: kind.done },
      '批量新增随访失败了',
    )
  }
}
