/** What a visit takes over from the resident's archive on this device. Deleted archives know it too. */
import { idNumberKey } from '@/common/id-card'
import { untilShort } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { ofResident, ofResidents } from '@/database/residents'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import type { DownloadKind } from './kinds'
import type { LocalArchive } from './to-rows'

const ROWS_PER_ROUND = 2_000

/** By ID number. */
export async function findLocalArchives(
  certNumIds: readonly unknown[],
): Promise<(certNumId: unknown) => LocalArchive | undefined> {
  try {
    const rows = await sqlModel<LocalArchive & { certNumId: string }>(
      `SELECT certNumId, ifnull(residentName, '') AS residentName, ifnull(divisionId, '') AS divisionId
       FROM profile WHERE ${ofResidents()}`,
      [[...new Set(certNumIds)].filter(Boolean)],
    )
    const archives = new Map(rows.map((row) => [idNumberKey(row.certNumId), row]))
    return (certNumId) => archives.get(idNumberKey(certNumId))
  } catch (error) {
    console.warn('读取本机档案的姓名和网格失败', error)
    return () => undefined
  }
}

const isSamePerson = ofResident('visit.certNumId', 'archive.certNumId')

const isMissing = (column: keyof LocalArchive) => `ifnull(visit.${column}, '') = ''`
/** The name under which the visit was uploaded is in none of the resident's archives. */
const HAS_OTHER_NAME = `visit.uploadStatus = '已上传' AND NOT EXISTS (
  SELECT 1 FROM profile AS archive WHERE ${isSamePerson} AND archive.residentName = visit.residentName
)`

/** Answers how many rows of one round had to be filled. */
const fill = (table: BusinessTableName, column: keyof LocalArchive, isOpen: string): Promise<number> =>
  runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET ${column} = known.value, data = json_set(data, '$.${column}', known.value)
     FROM (
       SELECT visit.id AS visitId, archive.${column} AS value
       FROM ${table} AS visit JOIN profile AS archive ON ${isSamePerson}
       WHERE (${isOpen}) AND visit.certNumId != '' AND archive.${column} != '' AND json_valid(visit.data)
       GROUP BY visit.id LIMIT ${ROWS_PER_ROUND}
     ) AS known
     WHERE id = known.visitId`,
  )

/** Visits may arrive before the archives. A list of one village would leave those without a grid out. */
export async function fillFromArchives({ entry: { table }, fromArchives }: DownloadKind): Promise<void> {
  if (!fromArchives) return
  const isNameOpen = isMissing('residentName') + (fromArchives === 'name' ? ` OR ${HAS_OTHER_NAME}` : '')
  try {
    for await (const _ of untilShort(ROWS_PER_ROUND, () =>
      fill(table, 'divisionId', isMissing('divisionId')),
    ));
    for await (const _ of untilShort(ROWS_PER_ROUND, () => fill(table, 'residentName', isNameOpen)));
  } catch (error) {
    console.warn(`补全 ${table} 的姓名和网格失败`, error)
  }
}
