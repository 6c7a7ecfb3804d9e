/**
 * After a resident's ID number or name was corrected in the archive, corrects it in all other records: households,
 * contracts, visits, check-ups and exams.
 */
import { errorText } from '@/common/errors'
import { isSameIdNumber, validIdCard } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { isRecord, toText } from '@/common/values'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import {
  EXAM_RECORD_KEYS,
  type ExamEntry,
  type ExamListKey,
  getExamRecord,
  readExams,
  updateExams,
} from '@/database/exams'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import {
  deleteSpecialArchive,
  findSpecialArchive,
  SPECIAL_ARCHIVE_KEYS,
  upsertSpecialArchiveStorageEntry,
} from '@/database/special-archives'
import { buildDueVisitCondition, buildUnsentCondition, getColumnsEditedWithData } from '@/database/unsent'
import { buildAboutResidentCondition, buildFamilySignMembersText } from './household'
import { findPeople, replaceNames, saveCorrectedName } from './resident-names'
import { parseRecord, type StoredRecord } from './stored-record'
import { isSameValue } from './versions'

const EXAM_LIST_KEYS = Object.keys(EXAM_RECORD_KEYS) as ExamListKey[]

interface ResidentCorrection {
  /** The former ID number. It is equal to `to` if only the name was corrected. */
  from: string
  to: string
  /** The name in the corrected archive. */
  residentName: string
  /** Whether a record with the former number and this name is about the resident. The name can be missing. */
  isAboutResident: (name: unknown) => boolean
  /** Skips records that the server already has. */
  onlyUnsent: boolean
}

/**
 * Replaces the ID number everywhere in a record. A household can contain it for its head, a member and the signer of a
 * contract.
 */
function replaceIdNumber(value: unknown, correction: ResidentCorrection): unknown {
  if (Array.isArray(value)) return value.map((item) => replaceIdNumber(item, correction))
  if (!isRecord(value)) return isSameIdNumber(value, correction.from) ? correction.to : value
  return Object.fromEntries(
    Object.entries(value).map(([key, part]) => [key, replaceIdNumber(part, correction)]),
  )
}

const replaceNameAndIdNumber = <Value>(value: Value, correction: ResidentCorrection) =>
  replaceIdNumber(
    replaceNames(
      value,
      ({ certNumId }) => isSameIdNumber(certNumId, correction.from) && correction.residentName,
    ),
    correction,
  ) as Value

/**
 * Whether the record contains the former number with another resident's name, because a mistyped number can be that of
 * another resident.
 */
const isAboutOtherResident = (value: unknown, { from, isAboutResident }: ResidentCorrection): boolean =>
  findPeople(value).some(({ certNumId, name }) => isSameIdNumber(certNumId, from) && !isAboutResident(name))

/**
 * Whether only the name was corrected. Records aren't uploaded for that, because old ones would overwrite the changes of
 * colleagues on the server.
 */
const correctsOnlyName = ({ from, to }: Pick<ResidentCorrection, 'from' | 'to'>) => isSameIdNumber(from, to)

async function correctRows(tx: Tx, entry: BusinessTable, correction: ResidentCorrection): Promise<number> {
  const { table, key, status } = entry
  const unsentCondition = correction.onlyUnsent
    ? `(${buildUnsentCondition(entry)} OR ${buildDueVisitCondition(entry)})`
    : 'true'
  const columnsEditedWithData = Object.keys(getColumnsEditedWithData(entry))
  const condition = `${buildAboutResidentCondition(entry)} AND ${unsentCondition} AND ${notDeletedCondition()}`
  let correctedCount = 0
  for (const { data, ...row } of await tx.findModel(table, condition, [correction.from])) {
    const storedRecord = parseRecord(data)
    // Compares the row's columns, because the record in `data` can have another name from the server. A household's
    // columns lack the ID numbers of its members, so its record is compared.
    if (isAboutOtherResident(entry.headKey ? storedRecord : row, correction)) continue
    const correctedRecord = replaceNameAndIdNumber(storedRecord, correction)
    const changedColumns = Object.entries(replaceNameAndIdNumber(row, correction)).filter(
      ([name, value]) => value !== row[name],
    )
    if (!changedColumns.length && isSameValue(correctedRecord, storedRecord)) continue
    await tx.editRow(table, Number(row[key]), {
      ...Object.fromEntries(changedColumns),
      ...(correctedRecord && { data: JSON.stringify(correctedRecord) }),
      ...(correctedRecord?.familyMemberList !== undefined && {
        familyMembers: buildFamilySignMembersText(correctedRecord.familyMemberList),
      }),
      // A change of `data` marks the row as unsent, unless these columns are written, too. A corrected name alone needs no
      // upload.
      ...(correctsOnlyName(correction)
        ? Object.fromEntries(columnsEditedWithData.map((column) => [column, row[column]]))
        : { [status]: '未上传' }),
    })
    correctedCount++
  }
  return correctedCount
}

/** Dietary recommendations aren't uploaded, but the next order contains the resident's name. */
async function correctDietaryRecommendations(tx: Tx, correction: ResidentCorrection): Promise<number> {
  const { from, to, residentName } = correction
  const table = 'tcm_dietary_followup'
  const residentRows = await tx.findModel(table, `${buildResidentCondition()} AND ${notDeletedCondition()}`, [
    from,
  ])
  const rowsToCorrect = residentRows.filter(
    (row) =>
      !isAboutOtherResident(row, correction) && !isSameValue(row, replaceNameAndIdNumber(row, correction)),
  )
  for (const { id } of rowsToCorrect) await tx.editRow(table, Number(id), { certNumId: to, residentName })
  return rowsToCorrect.length
}

/** Corrects special archives and exams, which are lists in storage. */
function correctSpecialArchivesAndExams(correction: ResidentCorrection): number {
  const { from, to, onlyUnsent } = correction
  let totalCount = 0
  for (const key of SPECIAL_ARCHIVE_KEYS) {
    try {
      const specialArchive = findSpecialArchive(key, from)
      const hasArchiveWithNewIdNumber =
        !correctsOnlyName(correction) && findSpecialArchive(key, to) !== undefined
      if (!specialArchive || hasArchiveWithNewIdNumber || isAboutOtherResident(specialArchive, correction))
        continue
      upsertSpecialArchiveStorageEntry(key, replaceNameAndIdNumber(specialArchive, correction))
      if (!correctsOnlyName(correction)) deleteSpecialArchive(key, from)
      totalCount++
    } catch (error) {
      console.error('更正专档的居民信息失败', errorText(error))
    }
  }
  for (const key of EXAM_LIST_KEYS) {
    const shouldCorrect = (entry: ExamEntry) =>
      isSameIdNumber(getExamRecord(key, entry).certNumId, from) &&
      !(onlyUnsent && entry.statusName === '已上传') &&
      !isAboutOtherResident(entry, correction)
    const correctedCount = readExams(key).filter(shouldCorrect).length
    const statusChange = correctsOnlyName(correction) ? {} : { statusName: '未上传' }
    if (correctedCount) {
      updateExams(key, (entry) =>
        shouldCorrect(entry) ? { ...replaceNameAndIdNumber(entry, correction), ...statusChange } : entry,
      )
    }
    totalCount += correctedCount
  }
  return totalCount
}

/**
 * Returns the number of corrected records.
 *
 * If two residents have the same ID number by mistake, only records with the resident's name are corrected. If the new
 * number belongs to another resident, nothing is corrected, because their records couldn't be told apart afterwards.
 */
export async function correctResidentInRecords(
  tx: Tx,
  before: StoredRecord,
  after: StoredRecord,
  { onlyUnsent = false } = {},
): Promise<number> {
  const [from, to] = [toText(before.certNumId), toText(after.certNumId)]
  const residentNames = [before, after].map((archive) => toText(archive.residentName).trim())
  const residentName = residentNames[1] || residentNames[0] || ''
  const changesOnlyName = correctsOnlyName({ from, to })
  if (!from || !to || (changesOnlyName && residentNames[0] === residentNames[1])) return 0
  if (changesOnlyName) saveCorrectedName(from, residentNames[0]!, residentName)
  const archives = await tx.sqlModel(
    `SELECT certNumId, residentName FROM profile
     WHERE (${buildResidentCondition()} OR ${buildResidentCondition('?2')}) AND ${notDeletedCondition()}`,
    [from, to],
  )
  const findArchivesWithIdNumber = (idNumber: string) =>
    archives.filter(({ certNumId }) => isSameIdNumber(certNumId, idNumber))
  const normalizedNames = residentNames.map(normalizeName)
  const mayBelongToResident = ({ residentName: name }: StoredRecord) =>
    ['', ...normalizedNames].includes(normalizeName(name))
  if (!changesOnlyName) {
    // A second archive with the new number can belong to a resident with the same name. If the former number was
    // invalid, it is the same resident.
    const mayBeOtherResident = findArchivesWithIdNumber(to).length > 1 && validIdCard(from)
    if (
      mayBeOtherResident ||
      !findArchivesWithIdNumber(to).every(mayBelongToResident) ||
      findArchivesWithIdNumber(from).some(mayBelongToResident)
    )
      return 0
  }
  const isIdNumberShared = !findArchivesWithIdNumber(from).every(mayBelongToResident)
  const isAboutResident = (name: unknown) =>
    normalizeName(name) ? normalizedNames.includes(normalizeName(name)) : !isIdNumberShared
  // Corrects a name in uploaded records, too, because that doesn't upload them again.
  const correction = {
    from,
    to,
    residentName,
    isAboutResident,
    onlyUnsent: onlyUnsent && !changesOnlyName,
  }
  let correctedCount = await correctDietaryRecommendations(tx, correction)
  const { profile, ...otherTables } = businessTables
  for (const entry of Object.values(otherTables)) correctedCount += await correctRows(tx, entry, correction)
  return correctedCount + correctSpecialArchivesAndExams(correction)
}
