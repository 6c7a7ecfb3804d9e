/** Creates or updates archives and visits from check-up results. */
import { getCompeleteData } from '@/common/completeness'
import { addMonths, parseDay, storedTimeToDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { isBlank, toRecords, toText } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import { businessTables } from '@/database/business-tables'
import { findModel } from '@/database/connection'
import { deleteFulfilledDueVisits } from '@/database/due-visits'
import { logDataOp } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { buildResidentsCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { archiveCompletenessKeys } from '@/records/archive'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { useAppStore } from '@/store/app'
import { toProfileRow } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import { saveGeneratedVisit } from '@/visits/deleted-visits'
import {
  getMissedVisitReasonKeys,
  isClassDerived,
  VISIT_AT_CLINIC_CODE,
  VISIT_BY_PHONE_CODE,
  wasResidentMet,
} from '@/visits/form/codes'
import { omitEditHistory } from '@/visits/page/new-visit'
import { readArchiveValues } from '@/visits/page/save-visit'
import { mergeValuesIntoVisit } from '@/visits/page/second-visit'
import { toVisitColumns } from '@/visits/stored-visits'
import { hasResidentDisease, type PulledCheckup } from './checkups'
import { type GeneratedVisitKind, visitKindsFromCheckup } from './generated-visit-kinds'

const MONTHS_TO_NEXT_VISIT = 3

const getIdNumbers = (checkups: readonly PulledCheckup[]) => checkups.map(({ certNumId }) => certNumId)

type StoredArchive = Pick<TableRow<'profile'>, 'id' | 'itemId' | 'certNumId'>

/** Compares the server identifiers as well, because the ID number may have been corrected on this device. */
const isSameResident = (
  { certNumId, basicInfoVO }: PulledCheckup,
  archive: { certNumId?: unknown; itemId?: unknown },
) =>
  isSameIdNumber(archive.certNumId, certNumId) ||
  (!isBlank(archive.itemId) && String(archive.itemId) === String(getServerId(basicInfoVO)))

/**
 * Merges the archives from the server into the stored ones, and marks them as unsent, so that they are uploaded with the
 * visits. Returns the check-ups whose archives were saved, with the ID numbers in those archives.
 */
async function saveArchives(
  checkups: readonly PulledCheckup[],
  storedArchives: readonly StoredArchive[],
): Promise<PulledCheckup[]> {
  const mergedRows = await mergeRequestedRecords(
    businessTables.profile,
    checkups.map((checkup) => ({
      record: toProfileRow(checkup.basicInfoVO),
      rows: storedArchives.filter((row) => isSameResident(checkup, row)),
    })),
  )
  // Skips archives that can't be parsed, so that they stay unchanged.
  const savedArchives = mergedRows.flatMap(({ id, data }) => {
    const archive = parseRecord(data)
    return archive ? { id, archive } : []
  })
  await runInTransaction(async (tx) => {
    for (const { id, archive } of savedArchives) {
      const compeleteRate = getCompeleteData(archive, archiveCompletenessKeys)
      const newData = JSON.stringify({ ...archive, compeleteRate })
      await tx.editRow('profile', id, {
        uploadStatus: '未上传',
        lastTime: Date.now(),
        compeleteRate,
        data: newData,
      })
    }
  })
  if (savedArchives.length < mergedRows.length) $toast('有个人档案已损坏，无法更新')
  return checkups.flatMap((checkup) => {
    const savedArchive = savedArchives.find(({ archive }) =>
      isSameResident(checkup, { ...archive, itemId: archive.id }),
    )
    return savedArchive ? { ...checkup, certNumId: toText(savedArchive.archive.certNumId) } : []
  })
}

/** Treats 0 as a missing value, because some servers send it for values that weren't measured. */
const zeroToEmpty = (value: unknown) => (Number(value ?? 0) === 0 ? '' : value)

/** Returns the values of a visit that come from the check-up. Missing measurements are empty. */
function getCheckupValues({ measurements, drugs }: GeneratedVisitKind, checkup: PulledCheckup): StoredRecord {
  const drugEntries = toRecords(checkup.checkListMainDrugUseList)
  return {
    ...Object.fromEntries(
      Object.entries(measurements).map(([key, name]) => [key, zeroToEmpty(checkup[name])]),
    ),
    specPopClass: checkup.basicInfoVO.specPopClass ?? '',
    ...(drugEntries.length && { [drugs]: drugEntries.map(omitDrugIds) }),
  }
}

/** Keys of the check-up's measurements. Those of one group must come from the same day. */
const MEASUREMENT_GROUPS = [
  ['systolicPress', 'diastolicPress'],
  ['fastingBloodGlucose', 'postprandialBloodGlucose'],
  ['height', 'weight', 'bodyMassIndex'],
]

/**
 * Returns the check-up's values that fill gaps in a visit of another day. An incomplete group of measurements is only
 * completed if its stored values are the same as in this check-up.
 */
function getValuesForGaps(
  storedRecord: StoredRecord,
  kind: GeneratedVisitKind,
  checkup: PulledCheckup,
): StoredRecord {
  const { measurements } = kind
  const checkupValues = getCheckupValues(kind, checkup)
  const canOverwriteValue = (key: string) =>
    isEmptyFor.required(zeroToEmpty(storedRecord[key])) || isSameValue(storedRecord[key], checkupValues[key])
  const canOverwriteGroup = (key: string) => {
    const checkupKeysInGroup =
      MEASUREMENT_GROUPS.find((group) => group.includes(measurements[key] ?? '')) ?? []
    const visitKeysInGroup = Object.keys(measurements).filter((visitKey) =>
      checkupKeysInGroup.includes(measurements[visitKey] ?? ''),
    )
    return [key, ...visitKeysInGroup].every(canOverwriteValue)
  }
  return Object.fromEntries(Object.entries(checkupValues).filter(([key]) => canOverwriteGroup(key)))
}

/** Omits the identifiers of a drug entry, because they belong to a single visit. */
const omitDrugIds = ({ id, medicineId, followId, examNum, ...drug }: StoredRecord): StoredRecord => drug

interface StoredVisit extends TableRow<'followUp'> {
  id: number
}

interface VisitSourceData {
  checkup: PulledCheckup
  followupDate: string
  /** The resident's visits of this kind, latest first. */
  visits: readonly StoredVisit[]
}

/** Creates a visit from the check-up and the resident's last visit before it. */
function createVisit(
  kind: GeneratedVisitKind,
  { checkup, followupDate, visits }: VisitSourceData,
): StoredRecord {
  const { signBookData, userInfo } = useAppStore()
  const { residentName } = checkup.basicInfoVO
  const { name = '', doctorNo = '' } = userInfo.doctorInfo ?? {}
  const earlierVisits = visits.filter((visit) => storedTimeToDay(visit.followupDate) < followupDate)
  // Prefers a visit at which the resident was met, because missed visits have no findings.
  const lastVisit =
    earlierVisits.find(({ data }) => wasResidentMet(parseRecord(data) ?? {})) ?? earlierVisits[0]
  const lastVisitRecord = parseRecord(lastVisit?.data)
  const initialRecord = lastVisitRecord
    ? omitEditHistory(
        { record: lastVisitRecord, day: storedTimeToDay(lastVisit?.followupDate) },
        followupDate,
      )
    : {
        ...kind.blank,
        certNumId: checkup.certNumId,
        residentName,
        flupDoc: name,
        flupDocId: doctorNo,
      }
  // `checkDate` is the date of `glyHemo`. Without that value, it becomes the date of the new visit.
  const needsCheckDate = !isBlank(initialRecord.checkDate) && isEmptyFor.required(initialRecord.glyHemo)
  return {
    ...initialRecord,
    ...(needsCheckDate && { checkDate: followupDate }),
    ...Object.fromEntries(kind.uncopiedKeys.map((key) => [key, ''])),
    visitUnit: signBookData.hosNameCode ?? '',
    [kind.drugs]: toRecords(initialRecord[kind.drugs]).map(omitDrugIds),
    ...getCheckupValues(kind, checkup),
  }
}

async function createOrUpdateVisit(tx: Tx, kind: GeneratedVisitKind, source: VisitSourceData): Promise<void> {
  const { checkup, followupDate, visits } = source
  const sameDayVisit = visits.find((visit) => storedTimeToDay(visit.followupDate) === followupDate)
  const storedRecord = sameDayVisit && parseRecord(sameDayVisit.data)
  // A check-up of another day only fills gaps, because the visit has its own results.
  const fillsOnlyGaps =
    parseDay(checkup.followupDate) !== followupDate && !!storedRecord && wasResidentMet(storedRecord)
  const checkupValues = fillsOnlyGaps
    ? getValuesForGaps(storedRecord, kind, checkup)
    : getCheckupValues(kind, checkup)
  // Where the check-up has no value, the visit keeps the entered one.
  const record: StoredRecord = storedRecord
    ? mergeValuesIntoVisit(storedRecord, checkupValues, [kind.drugs])
    : createVisit(kind, source)
  // A resident with a check-up was met, so the reasons for a missed visit are cleared.
  const missedVisitKeys = getMissedVisitReasonKeys(record)
  for (const key of missedVisitKeys) record[key] = ''
  if (String(record.followupMeth) === VISIT_BY_PHONE_CODE && !fillsOnlyGaps)
    record.followupMeth = VISIT_AT_CLINIC_CODE
  const isNewCheckupValue = (key: string) =>
    !isBlank(checkupValues[key]) && toText(checkupValues[key]) !== toText(storedRecord?.[key])
  // A class that only the doctor can select isn't recalculated, such as an adverse reaction.
  const isClassFromDoctor = storedRecord && !isClassDerived(storedRecord)
  if (kind.classedBy.some(isNewCheckupValue) && !isClassFromDoctor)
    record.followupClass = kind.classOf(record, useAppStore().setOptions) ?? record.followupClass
  record.followupDate = followupDate
  // Keeps the agreed date of the next visit, but not one that was agreed after a missed visit.
  const agreedNextVisitDate = missedVisitKeys.length ? '' : toText(storedRecord?.nextFlupDate)
  record.nextFlupDate = agreedNextVisitDate || addMonths(followupDate, MONTHS_TO_NEXT_VISIT)
  record.divisionId ||= checkup.basicInfoVO.divisionId ?? ''
  Object.assign(record, await readArchiveValues(record, !sameDayVisit))
  record.compeleteRate = getCompeleteData(record, kind.completeness)
  if (!sameDayVisit) await saveGeneratedVisit(tx, kind, record)
  else {
    // Journals the former row, so that it can be recovered.
    logDataOp('followUp', 'update', sameDayVisit)
    const columns = toVisitColumns({ table: 'followUp', type: kind.type }, record)
    await tx.editRow('followUp', sameDayVisit.id, { ...columns, data: JSON.stringify(record) })
  }
}

/** Saves the visits for all check-ups, or none if one fails. Skips check-ups without a date, and returns the others. */
const createOrUpdateVisits = (
  kind: GeneratedVisitKind,
  checkups: readonly PulledCheckup[],
  day: string,
): Promise<PulledCheckup[]> =>
  runInTransaction(async (tx) => {
    const storedVisits = await tx.sqlModel<StoredVisit>(
      `SELECT * FROM followUp
       WHERE ${buildResidentsCondition()} AND type = ? AND NOT ${buildDueVisitCondition(businessTables.followUp)} AND ${notDeletedCondition()}
       ORDER BY followupDate DESC, id DESC`,
      [getIdNumbers(checkups), kind.type],
    )
    const datedCheckups: PulledCheckup[] = []
    for (const checkup of checkups) {
      const followupDate = day || parseDay(checkup.followupDate)
      if (!followupDate) continue
      const visits = storedVisits.filter(
        ({ certNumId }) => normalizeIdNumber(certNumId) === normalizeIdNumber(checkup.certNumId),
      )
      await createOrUpdateVisit(tx, kind, { checkup, followupDate, visits })
      datedCheckups.push(checkup)
    }
    await deleteFulfilledDueVisits(tx)
    return datedCheckups
  })

export interface GenerationStep {
  /** Shown in the line of completed steps. */
  step: string
  /** Shown beside the residents in `certNumIds`. */
  status: string
  certNumIds: readonly string[]
}

/**
 * Saves the archives of the selected check-ups, and generates the residents' visits. Calls `onStepDone` after each
 * successful step. If a step fails, the doctor sees a message.
 */
export async function generateFromCheckups(
  selectedCheckups: readonly PulledCheckup[],
  /** The date of the visits. If it is empty, each visit gets the date of its check-up. */
  day: string,
  onStepDone: (generated: GenerationStep) => void,
): Promise<void> {
  // Uses only the last selected check-up of each resident.
  let checkups = [
    ...new Map(selectedCheckups.map((checkup) => [normalizeIdNumber(checkup.certNumId), checkup])).values(),
  ]
  let storedArchives: StoredArchive[]
  try {
    const condition = `(${buildResidentsCondition('?1')} OR itemId ${IN_LIST_SQL}) AND ${notDeletedCondition()} ORDER BY lastTime DESC`
    const serverIds = checkups.map(({ basicInfoVO }) => getServerId(basicInfoVO))
    storedArchives = await findModel('profile', condition, [getIdNumbers(checkups), serverIds])
  } catch (error) {
    console.error('查询个人档案失败', error)
    return $toast('查询个人档案失败了')
  }

  const runStep = async (
    saveRecords: () => Promise<readonly PulledCheckup[]>,
    step: Omit<GenerationStep, 'certNumIds'>,
    failureMessage: string,
  ) => {
    try {
      const certNumIds = (await saveRecords()).map(({ basicInfoVO }) => toText(basicInfoVO.certNumId))
      if (certNumIds.length) onStepDone({ ...step, certNumIds })
    } catch (error) {
      console.error(failureMessage, error)
      $toast(failureMessage)
    }
  }
  await runStep(
    async () => {
      const checkupsWithArchive = await saveArchives(checkups, storedArchives)
      checkups = checkups.map(
        (checkup) => checkupsWithArchive.find((one) => one.basicInfoVO === checkup.basicInfoVO) ?? checkup,
      )
      return checkupsWithArchive
    },
    { step: '1.更新个档', status: '已更新个档' },
    '保存新建的个档失败了',
  )
  for (const kind of visitKindsFromCheckup) {
    const checkupsWithDisease = checkups.filter((checkup) => hasResidentDisease(checkup, kind.disease))
    if (!checkupsWithDisease.length) continue
    await runStep(
      () => createOrUpdateVisits(kind, checkupsWithDisease, day),
      { step: kind.step, status: kind.done },
      '批量新增随访失败了',
    )
  }
}
