import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import type { LocalArchive } from './rows'

/** By ID number. Deleted archives still know whose number it is. */
export async function findLocalArchives(certNumIds: readonly unknown[]): Promise<Map<unknown, LocalArchive>> {
  try {
    const rows = await sqlModel<LocalArchive & { certNumId: string }>(
      `SELECT certNumId, ifnull(residentName, '') AS residentName, ifnull(divisionId, '') AS divisionId
       FROM profile WHERE certNumId ${IN_LIST}`,
      [[...new Set(certNumIds)].filter(Boolean)],
    )
    return new Map(rows.map((row) => [row.certNumId, row]))
  } catch (error) {
    console.warn('读取本机档案的姓名和网格失败', error)
    return new Map()
  }
}
