/**
 * Whose ID number or name was wrong had it in every record that was begun from the archive: the household with its
 * members and contracts, the first visits, whatever came later. They all belong to the person and not to the number.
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
} from '@/database/exam-entries'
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
import { findPeople, replaceNames, saveCorrectedName } from './people'
import { parseRecord, type StoredRecord } from './stored'
import { isSameValue } from './versions'

const EXAM_LISTS = Object.keys(EXAM_RECORD_KEYS) as ExamListKey[]

interface Correction {
  from: string
  to: string
  /** As the archive has it by now. */
  residentName: string
  /** Whether what stands under the former number with this name is about the person. The name may be missing. */
  isTheirs: (name: unknown) => boolean
  /** What the server has is left as it is there. */
  onlyUnsent: boolean
}

/** The number stands in many places: of the head, of a member, of whoever has signed. */
function renumbered(value: unknown, correction: Correction): unknown {
  if (Array.isArray(value)) return value.map((item) => renumbered(item, correction))
  if (!isRecord(value)) return isSameIdNumber(value, correction.from) ? correction.to : value
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, renumbered(part, correction)]))
}

const corrected = <Value>(value: Value, correction: Correction) =>
  renumbered(
    replaceNames(
      value,
      ({ certNumId }) => isSameIdNumber(certNumId, correction.from) && correction.residentName,
    ),
    correction,
  ) as Value

/** A number that was typed by mistake may be somebody else's, who has records under it. */
const isAnothers = (value: unknown, { from, isTheirs }: Correction): boolean =>
  findPeople(value).some(({ certNumId, name }) => isSameIdNumber(certNumId, from) && !isTheirs(name))

/** A name is nothing that the server has to be told: old records would go up over what colleagues have made of them. */
const isRenamed = ({ from, to }: Pick<Correction, 'from' | 'to'>) => isSameIdNumber(from, to)

async function correctRows(tx: Tx, entry: BusinessTable, correction: Correction): Promise<number> {
  const { table, key, status } = entry
  const isMeant = correction.onlyUnsent
    ? `(${buildUnsentCondition(entry)} OR ${buildDueVisitCondition(entry)})`
    : 'true'
  const marksOfEdit = Object.keys(getColumnsEditedWithData(entry))
  const where = `${buildAboutResidentCondition(entry)} AND ${isMeant} AND ${notDeletedCondition()}`
  let count = 0
  for (const { data, ...row } of await tx.findModel(table, where, [correction.from])) {
    const known = parseRecord(data)
    // The server may call a resident otherwise than the archive, which the row goes by.
    if (isAnothers(entry.headKey ? known : row, correction)) continue
    const record = corrected(known, correction)
    const columns = Object.entries(corrected(row, correction)).filter(([name, value]) => value !== row[name])
    if (!columns.length && isSameValue(record, known)) continue
    await tx.editRow(table, Number(row[key]), {
      ...Object.fromEntries(columns),
      ...(record && { data: JSON.stringify(record) }),
      ...(record?.familyMemberList !== undefined && {
        familyMembers: buildFamilySignMembersText(record.familyMemberList),
      }),
      ...(isRenamed(correction)
        ? Object.fromEntries(marksOfEdit.map((column) => [column, row[column]]))
        : { [status]: '未上传' }),
    })
    count++
  }
  return count
}

/** What was recommended goes to no server, and what is ordered next names the resident. */
async function correctDietary(tx: Tx, correction: Correction): Promise<number> {
  const { from, to, residentName } = correction
  const table = 'tcm_dietary_followup'
  const found = await tx.findModel(table, `${buildResidentCondition()} AND ${notDeletedCondition()}`, [from])
  const rows = found.filter(
    (row) => !isAnothers(row, correction) && !isSameValue(row, corrected(row, correction)),
  )
  for (const { id } of rows) await tx.editRow(table, Number(id), { certNumId: to, residentName })
  return rows.length
}

/** What waits in lists in storage. */
function correctLists(correction: Correction): number {
  const { from, to, onlyUnsent } = correction
  let count = 0
  for (const key of SPECIAL_ARCHIVE_KEYS) {
    try {
      const archive = findSpecialArchive(key, from)
      const isTaken = !isRenamed(correction) && findSpecialArchive(key, to) !== undefined
      if (!archive || isTaken || isAnothers(archive, correction)) continue
      upsertSpecialArchiveStorageEntry(key, corrected(archive, correction))
      if (!isRenamed(correction)) deleteSpecialArchive(key, from)
      count++
    } catch (error) {
      console.error('更正专档的居民信息失败', errorText(error))
    }
  }
  for (const key of EXAM_LISTS) {
    const isTheirs = (entry: ExamEntry) =>
      isSameIdNumber(getExamRecord(key, entry).certNumId, from) &&
      !(onlyUnsent && entry.statusName === '已上传') &&
      !isAnothers(entry, correction)
    const found = readExams(key).filter(isTheirs).length
    const status = isRenamed(correction) ? {} : { statusName: '未上传' }
    if (found) {
      updateExams(key, (entry) => (isTheirs(entry) ? { ...corrected(entry, correction), ...status } : entry))
    }
    count += found
  }
  return count
}

/**
 * Once the archive has the right number or name. Answers how many other records got it.
 *
 * Two people may be filed under one number by mistake. Then each record is about whom it names, and what would come to
 * somebody else's with the new number stays where it is: nobody could tell any more whose it was.
 */
export async function correctResidentInRecords(
  tx: Tx,
  before: StoredRecord,
  now: StoredRecord,
  { onlyUnsent = false } = {},
): Promise<number> {
  const [from, to] = [toText(before.certNumId), toText(now.certNumId)]
  const names = [before, now].map((archive) => toText(archive.residentName).trim())
  const residentName = names[1] || names[0] || ''
  const keepsNumber = isRenamed({ from, to })
  if (!from || !to || (keepsNumber && names[0] === names[1])) return 0
  if (keepsNumber) saveCorrectedName(from, names[0]!, residentName)
  const archives = await tx.sqlModel(
    `SELECT certNumId, residentName FROM profile
     WHERE (${buildResidentCondition()} OR ${buildResidentCondition('?2')}) AND ${notDeletedCondition()}`,
    [from, to],
  )
  const filedUnder = (number: string) => archives.filter(({ certNumId }) => isSameIdNumber(certNumId, number))
  const known = names.map(normalizeName)
  const isNamesake = ({ residentName: name }: StoredRecord) => ['', ...known].includes(normalizeName(name))
  if (!keepsNumber) {
    // Who is filed under the new number, too, may be a namesake, unless the former one was nobody's.
    const isDouble = filedUnder(to).length > 1 && validIdCard(from)
    if (isDouble || !filedUnder(to).every(isNamesake) || filedUnder(from).some(isNamesake)) return 0
  }
  const isShared = !filedUnder(from).every(isNamesake)
  const isTheirs = (name: unknown) => (normalizeName(name) ? known.includes(normalizeName(name)) : !isShared)
  // A name reaches all records: none of them has to be sent again for it.
  const correction = { from, to, residentName, isTheirs, onlyUnsent: onlyUnsent && !keepsNumber }
  let count = await correctDietary(tx, correction)
  const { profile, ...others } = businessTables
  for (const entry of Object.values(others)) count += await correctRows(tx, entry, correction)
  return count + correctLists(correction)
}
