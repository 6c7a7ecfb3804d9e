/**
 * Whose ID number was wrong had it in every record that was begun from the archive: the household with its members and
 * contracts, the first visits, whatever came later. They all belong to the person and not to the number.
 */
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { isRecord, text } from '@/common/values'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import {
  deleteSpecialArchive,
  findSpecialArchive,
  SPECIAL_ARCHIVES,
  upsertSpecialArchiveStorageEntry,
} from '@/database/special-archives'
import { isUnsent } from '@/database/unsent'
import {
  changeExams,
  EXAM_RECORDS,
  type ExamEntry,
  type ExamListKey,
  examEntries,
  recordIn,
} from './exam-entries'
import { buildFamilySignMembersText } from './household'
import { readRecord, type StoredRecord } from './stored'

const EXAM_LISTS = Object.keys(EXAM_RECORDS) as ExamListKey[]

interface Correction {
  from: string
  to: string
  /** As the archive has it by now. */
  residentName: string
  /** What the server has is left as it is there. */
  onlyUnsent: boolean
}

const isSameName = (one: unknown, other: unknown) => text(one).trim() === text(other).trim()

/** Whom a number names stands beside it. */
const NAMES = { certNumId: 'residentName', headCertNum: 'headResidentName' } as const

/** The number stands in many places: of the head, of a member, of whoever has signed. */
function corrected<Value>(value: Value, correction: Correction): Value
function corrected(value: unknown, correction: Correction): unknown {
  if (Array.isArray(value)) return value.map((item) => corrected(item, correction))
  if (!isRecord(value)) return isSameIdNumber(value, correction.from) ? correction.to : value
  const names = Object.entries(NAMES).filter(
    ([number, name]) => isSameIdNumber(value[number], correction.from) && name in value,
  )
  return {
    ...Object.fromEntries(Object.entries(value).map(([key, part]) => [key, corrected(part, correction)])),
    ...Object.fromEntries(names.map(([, name]) => [name, correction.residentName])),
  }
}

/**
 * A number that was typed by mistake may be somebody else's, who has records under it without an archive. A doctor who
 * corrects it hears how many records follow; what comes with a synchronisation follows by name.
 */
function isAnothers(value: unknown, correction: Correction): boolean {
  if (Array.isArray(value)) return value.some((item) => isAnothers(item, correction))
  if (!correction.onlyUnsent || !isRecord(value)) return false
  const names = Object.entries(NAMES).map(([number, name]) =>
    isSameIdNumber(value[number], correction.from) ? text(value[name]) : '',
  )
  return (
    names.some((name) => name && !isSameName(name, correction.residentName)) ||
    Object.values(value).some((part) => isAnothers(part, correction))
  )
}

const { profile, familyFile, ...others } = businessTables
const TABLES: readonly (readonly [table: BusinessTable, isTheirs: string])[] = [
  [familyFile, `id IN (SELECT familyId FROM familyMember WHERE ${ofResident()})`],
  ...Object.values(others).map((table) => [table, ofResident()] as const),
]

async function correctRows(
  tx: Tx,
  [entry, isTheirs]: (typeof TABLES)[number],
  correction: Correction,
): Promise<number> {
  const { table, key, status } = entry
  const isMeant = correction.onlyUnsent ? isUnsent(entry) : 'true'
  const where = `${isTheirs} AND ${isMeant} AND ${notDeletedCondition()}`
  let count = 0
  for (const { data, ...row } of await tx.findModel(table, where, [correction.from])) {
    const known = readRecord(data)
    if (isAnothers([row, known], correction)) continue
    const record = corrected(known, correction)
    const columns = Object.entries(corrected(row, correction)).filter(([name, value]) => value !== row[name])
    await tx.editRow(table, Number(row[key]), {
      ...Object.fromEntries(columns),
      ...(record && { data: JSON.stringify(record) }),
      ...(record?.familyMemberList !== undefined && {
        familyMembers: buildFamilySignMembersText(record.familyMemberList),
      }),
      [status]: '未上传',
    })
    count++
  }
  return count
}

/** What was recommended goes to no server, and what is ordered next names the resident. */
async function correctDietary(tx: Tx, correction: Correction): Promise<number> {
  const { from, to, residentName } = correction
  const table = 'tcm_dietary_followup'
  const found = await tx.findModel(table, `${ofResident()} AND ${notDeletedCondition()}`, [from])
  const rows = found.filter((row) => !isAnothers(row, correction))
  for (const { id } of rows) await tx.editRow(table, Number(id), { certNumId: to, residentName })
  return rows.length
}

/** What waits in lists in storage. */
function correctLists(correction: Correction): number {
  const { from, to, onlyUnsent } = correction
  let count = 0
  for (const key of SPECIAL_ARCHIVES) {
    try {
      const archive = findSpecialArchive(key, from)
      if (!archive || findSpecialArchive(key, to) || isAnothers(archive, correction)) continue
      upsertSpecialArchiveStorageEntry(key, corrected(archive, correction))
      deleteSpecialArchive(key, from)
      count++
    } catch (error) {
      console.error('更正专档的身份证号失败', errorText(error))
    }
  }
  for (const key of EXAM_LISTS) {
    const isTheirs = (entry: ExamEntry) =>
      isSameIdNumber(recordIn(key, entry).certNumId, from) &&
      !(onlyUnsent && entry.statusName === '已上传') &&
      !isAnothers(entry, correction)
    const found = examEntries(key).filter(isTheirs).length
    if (found) {
      changeExams(key, (entry) =>
        isTheirs(entry) ? { ...corrected(entry, correction), statusName: '未上传' } : entry,
      )
    }
    count += found
  }
  return count
}

/** Once the archive has the right number. Answers how many other records got it. */
export async function correctPerson(
  tx: Tx,
  before: StoredRecord,
  now: StoredRecord,
  { onlyUnsent = false } = {},
): Promise<number> {
  const [from, to, residentName] = [text(before.certNumId), text(now.certNumId), text(now.residentName)]
  if (!from || !to || isSameIdNumber(from, to)) return 0
  const archives = await tx.findModel(
    profile.table,
    `(${ofResident()} OR ${ofResident('?2')}) AND ${notDeletedCondition()}`,
    [from, to],
  )
  // Whoever still has an archive under the old number has these records, too. And when the new one turns out to be
  // somebody else's, nobody could tell any more whose records these are.
  const isShared = archives.some(
    (one) =>
      isSameIdNumber(one.certNumId, from) || (onlyUnsent && !isSameName(one.residentName, residentName)),
  )
  if (isShared) return 0
  const correction = { from, to, residentName, onlyUnsent }
  let count = await correctDietary(tx, correction)
  for (const table of TABLES) count += await correctRows(tx, table, correction)
  return count + correctLists(correction)
}
