/** Removes copies of one record, as earlier downloads left them behind. */
import type { BusinessTable } from './business-tables'
import type { Tx } from './operations'
import { notDeletedCondition } from './soft-delete'
import { runInTransaction } from './write-queue'

interface Copy {
  id: number
  keptId: number
  isAlive: number
}

/**
 * Of the rows that agree in their key one is kept: the latest with changes that the server hasn't seen, else the
 * latest that the server knows, else the latest that isn't deleted. The others are copies if they were uploaded;
 * a row that wasn't may be all there is of a record.
 */
function findCopiesSql({ table, status, itemId }: BusinessTable, keyColumns: readonly string[]): string {
  const key = keyColumns.join()
  const isAlive = notDeletedCondition()
  const order = [
    `${isAlive} AND ${status} IS NOT '已上传'`,
    itemId && `${isAlive} AND ifnull(itemId, '') != ''`,
    isAlive,
    'id',
  ]
  return `
    SELECT id, keptId, isAlive FROM (
      SELECT id, ${status} AS status, ${isAlive} AS isAlive, first_value(id) OVER (
        PARTITION BY ${key}
        ORDER BY ${order.filter(Boolean).join(' DESC, ')} DESC
      ) AS keptId
      FROM ${table}
      WHERE ${keyColumns[0]} != '' AND ${keyColumns.map((column) => `${column} IS NOT NULL`).join(' AND ')}
        AND (${key}) IN (SELECT ${key} FROM ${table} GROUP BY ${key} HAVING count(*) > 1)
    )
    WHERE id != keptId AND status = '已上传'`
}

interface Household {
  familyMemberList?: { certNumId?: string; residentName?: string }[]
  contractFormList?: unknown[]
}

/** The same text for the same members with the same contracts; none for a household that can't be read. */
function describeHousehold(data: string | null): string | undefined {
  try {
    const { familyMemberList, contractFormList = [] }: Household = JSON.parse(data ?? '')
    const members = familyMemberList?.map(({ certNumId, residentName }) => certNumId || residentName)
    return members && JSON.stringify([members.sort(), contractFormList])
  } catch {
    return undefined
  }
}

async function isSameHousehold(tx: Tx, table: string, { id, keptId }: Copy): Promise<boolean> {
  const rows = await tx.sqlModel<{ data: string | null }>(`SELECT data FROM ${table} WHERE id IN (?, ?)`, [
    id,
    keptId,
  ])
  const [one, other] = rows.map(({ data }) => describeHousehold(data))
  return one !== undefined && one === other
}

const usualKey = ({ headKey, duplicateKey = [] }: BusinessTable) =>
  headKey ? [`upper(trim(${headKey}))`] : duplicateKey

/** Answers how many rows went. Households that differ stay, for the doctor to decide. */
export const removeDuplicates = (entry: BusinessTable, key = usualKey(entry)): Promise<number> =>
  runInTransaction(async (tx) => {
    const spare: Copy[] = []
    for (const copy of await tx.sqlModel<Copy>(findCopiesSql(entry, key))) {
      if (!entry.headKey || !copy.isAlive || (await isSameHousehold(tx, entry.table, copy))) spare.push(copy)
    }
    return tx.runMany(
      `DELETE FROM ${entry.table} WHERE id = ?`,
      spare.map(({ id }) => [id]),
    )
  })
