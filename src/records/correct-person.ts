/**
 * Whose ID number was wrong had it in every record that was begun from the archive: the household with its members and
 * contracts, the first visits, whatever came later. They all belong to the person and not to the number.
 */
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { isRecord } from '@/common/values'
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
import { readRecord } from './stored'

interface Correction {
  from: string
  to: string
}

/** The number stands in many places: of the head, of a member, of whoever has signed. */
function corrected(value: unknown, correction: Correction): unknown {
  if (Array.isArray(value)) return value.map((item) => corrected(item, correction))
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, corrected(part, correction)]))
  }
  return isSameIdNumber(value, correction.from) ? correction.to : value
}

const { profile, familyFile, ...others } = businessTables
const TABLES: readonly (readonly [table: BusinessTable, isTheirs: string])[] = [
  [familyFile, `id IN (SELECT familyId FROM familyMember WHERE ${ofResident()})`],
  ...Object.values(others).map((table) => [table, ofResident()] as const),
]

async function correctRows(
  tx: Tx,
  [{ table, key, status, hasRevertMark }, isTheirs]: (typeof TABLES)[number],
  correction: Correction,
): Promise<number> {
  const where = `${isTheirs} AND ${notDeletedCondition()}`
  const rows = await tx.findModel(table, where, [correction.from])
  for (const { data, ...row } of rows) {
    const record = readRecord(data)
    const columns = Object.entries(row).filter(([, value]) => isSameIdNumber(value, correction.from))
    await tx.editRow(table, Number(row[key]), {
      ...Object.fromEntries(columns.map(([column]) => [column, correction.to])),
      ...(record && { data: JSON.stringify(corrected(record, correction)) }),
      [status]: '未上传',
      ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }),
    })
  }
  return rows.length
}

function correctSpecialArchives({ from, to }: Correction): number {
  let count = 0
  for (const key of SPECIAL_ARCHIVES) {
    try {
      const archive = findSpecialArchive(key, from)
      if (!archive || findSpecialArchive(key, to)) continue
      upsertSpecialArchiveStorageEntry(key, { ...archive, certNumId: to })
      deleteSpecialArchive(key, from)
      count++
    } catch (error) {
      console.error('更正专档的身份证号失败', errorText(error))
    }
  }
  return count
}

/** Once the archive has the right number. Answers how many other records got it. */
export async function correctPerson(tx: Tx, from: unknown, to: unknown): Promise<number> {
  if (!from || !to || isSameIdNumber(from, to)) return 0
  const correction = { from: String(from), to: String(to) }
  // Whoever still has an archive under the old number has these records, too.
  const sharing = await tx.findModel(profile.table, `${ofResident()} AND ${notDeletedCondition()}`, [from])
  if (sharing.length) return 0
  let count = 0
  for (const table of TABLES) count += await correctRows(tx, table, correction)
  return count + correctSpecialArchives(correction)
}
