/** What a visit takes over from the resident's archive on this device. Deleted archives know it too. */
import { idNumberKey } from '@/common/id-card'
import { untilShort } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { ofResident, ofResidents } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import type { DownloadKind } from './kinds'
import type { LocalArchive, ServerRecord } from './to-rows'

const ROWS_PER_ROUND = 2_000

export type FindArchive = (record: ServerRecord) => LocalArchive | undefined

/** Of several archives with one ID number the resident's own counts, then the latest. */
const BEST_FIRST = `${notDeletedCondition('archive')} DESC, archive.residentName IS visit.residentName DESC, archive.lastTime DESC`

export async function findLocalArchives(certNumIds: readonly unknown[]): Promise<FindArchive> {
  try {
    const rows = await sqlModel<LocalArchive & { certNumId: string; isAlive: 0 | 1 }>(
      `SELECT certNumId, ifnull(residentName, '') AS residentName, ifnull(divisionId, '') AS divisionId,
         ${notDeletedCondition()} AS isAlive
       FROM profile WHERE ${ofResidents()} ORDER BY isAlive DESC, lastTime DESC`,
      [[...new Set(certNumIds)].filter(Boolean)],
    )
    const archives = new Map<string, typeof rows>()
    for (const row of rows) {
      const number = idNumberKey(row.certNumId)
      archives.set(number, [...(archives.get(number) ?? []), row])
    }
    return ({ certNumId, residentName }) => {
      const own = archives.get(idNumberKey(certNumId)) ?? []
      return own.find((one) => one.isAlive && one.residentName === residentName) ?? own[0]
    }
  } catch (error) {
    console.warn('读取本机档案的姓名和网格失败', error)
    return () => undefined
  }
}

const isSamePerson = ofResident('visit.certNumId', 'archive.certNumId')

const isMissing = (column: keyof LocalArchive) => `ifnull(visit.${column}, '') = ''`

/**
 * Answers how many rows of one round had to be filled. What the server says otherwise stays in the record as it came, so
 * that nobody takes it for a change that was made here; lists and forms go by the column.
 */
const fill = (table: BusinessTableName, column: keyof LocalArchive, isOpen: string): Promise<number> =>
  runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET ${column} = known.value,
       data = iif(ifnull(data ->> '$.${column}', '') = '', json_set(data, '$.${column}', known.value), data)
     FROM (
       SELECT id AS visitId, value FROM (
         SELECT visit.id, visit.${column} AS own, (
           SELECT archive.${column} FROM profile AS archive WHERE ${isSamePerson} AND archive.${column} != ''
           ORDER BY ${BEST_FIRST} LIMIT 1
         ) AS value
         FROM ${table} AS visit WHERE ${isOpen} AND visit.certNumId != '' AND json_valid(visit.data)
       ) WHERE value IS NOT own AND value IS NOT NULL LIMIT ${ROWS_PER_ROUND}
     ) AS known
     WHERE id = known.visitId`,
  )

/** Visits may arrive before the archives. A list of one village would leave those without a grid out. */
export async function fillFromArchives({ entry: { table }, fromArchives }: DownloadKind): Promise<void> {
  if (!fromArchives) return
  try {
    const isGridOpen = fromArchives === 'name' ? 'false' : isMissing('divisionId')
    for await (const _ of untilShort(ROWS_PER_ROUND, () => fill(table, 'divisionId', isGridOpen)));
    const isNameOpen = `(${isMissing('residentName')} OR visit.uploadStatus = '已上传')`
    for await (const _ of untilShort(ROWS_PER_ROUND, () => fill(table, 'residentName', isNameOpen)));
  } catch (error) {
    console.warn(`补全 ${table} 的姓名和网格失败`, error)
  }
}
